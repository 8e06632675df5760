import type { EntryColor } from '../../ground/saved-places/environments.ts'
import type { CloudSwatch } from '../../ground/saved-places/swatches.ts'
import type { PlaceReach } from '../servers/place-reach.ts'

/** Before the id of a Cloud that is still being made. */
export const PENDING = 'pending:'
/** Before the id of a server that signed in with the person's account and isn't saved here. */
export const SIGNED_IN = 'signed-in:'

/** One place as the rail's page draws it: names, colours and states, and never an address. */
export interface RailPlace {
  readonly id: string
  readonly name: string
  readonly color: EntryColor | null
  /** "account" for one that has no place to show. */
  readonly kind: 'computer' | 'cloud' | 'team' | 'server' | 'account'
  /** False while there is nothing that this app can open. */
  readonly opens: boolean
  /** A workspace of this computer's own. */
  readonly profile?: string
  /** That workspace has a name of its own. */
  readonly named?: true
  /** It opens once this bot has finished its work. */
  readonly settling?: string
  /** It is on screen. */
  readonly active?: true
  /** How far a Cloud's setup has come, from 0 to 1. */
  readonly progress?: number
  /** That Cloud waits for its payment. */
  readonly waiting?: true
  /** Something there needs the person. */
  readonly attention?: true
  /** A server or computer of the person's own that has signed in with their account. */
  readonly server?: true
  readonly offline?: true
  readonly lastSeenAt?: number
  readonly reach?: PlaceReach
  /** Only the server's own network reaches it. */
  readonly ownNetwork?: true
  /** It can be reached, and isn't connected to this app yet. */
  readonly pairs?: true
  readonly update?: { readonly version: string; readonly latest: string }
  /** What the menu of colours shows, and why others alone may change it. */
  readonly paint?: { readonly swatch: CloudSwatch | null; readonly locked?: 'member' | 'signed-out' }
  /** A Cloud that has ended: it opens a screen about that. */
  readonly ended?: true
  readonly removable?: true
  /** Removing it forgets a server on this computer. */
  readonly forget?: true
  readonly renames?: true
  /** This computer's bots may move there. */
  readonly makeHome?: true
  /** With several accounts: whose circles stand together, and the address of that account. */
  readonly group?: string
  readonly email?: string
  /** Its account has to sign in anew. */
  readonly signIn?: true
  /** Whether its bots are listed together with those of other places, where that is offered. */
  readonly together?: boolean
}

/** A circle with what the main process alone knows of it. */
export interface Circle extends RailPlace {
  /** The Cloud that it stands for, where something can be done to it. */
  readonly cloudId?: string
  /** The account that must be in use to open it. */
  readonly account?: string
  /** The ids by which other accounts that reach the same Cloud know it. */
  readonly aliases?: readonly string[]
}

export function asPageSees({ cloudId: _cloud, account: _account, aliases: _aliases, ...place }: Circle): RailPlace {
  return place
}

/** Whether a circle is the one of this id, also where its page read that while another account was in use. */
export const isCircle = ({ id, aliases }: Circle, asked: string): boolean =>
  id === asked || aliases?.includes(asked) === true
