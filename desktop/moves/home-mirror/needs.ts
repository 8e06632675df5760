import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import type { Clock, StartWatch } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import type { CloudSend } from '../cloud-send/cloud-send.ts'
import type { OneHomeCloud, ThisComputer } from '../one-home/needs.ts'
import type { ServerHere } from './answers.ts'
import type { MirrorState } from './mirror-state.ts'
import type { Mirrors } from './who-mirrors.ts'

/** The person's own Cloud, as far as the hosted service names it now. */
export interface MirroredCloud {
  readonly account: string
  readonly origin: string
  readonly formerOrigins?: readonly string[]
  readonly ended?: boolean
  readonly stopped?: boolean
  /** The only computer to which the things of an ended one come. */
  readonly homecoming?: OneHomeCloud['homecoming']
}

/** All that sharing the bots with My Cloud touches. */
export interface HomeMirrorNeeds {
  /** `on`: this computer mirrors into that Cloud; `known`: it did at some time, or a move there began. */
  active(mirrored: { readonly on: boolean; readonly known: boolean }): Mirrors
  cloud(): MirroredCloud | undefined
  /** The account that is signed in, which may have no Cloud. */
  inUse(): Pick<OneHomeCloud, 'account' | 'origin' | 'verified' | 'ended'> | null
  /** Has it say anew how My Cloud is, if it answers. */
  askService(): Promise<unknown>
  /** Fails while there is no My Cloud, or the app can't sign in there. */
  session(): Promise<OwnerSession>
  /** The one that is open there, for the last words of an account that leaves. Nothing when there is none. */
  lastSession(origin: string): Promise<OwnerSession | undefined>
  /** The way to another Cloud of this account's that runs beside My Cloud, as one that was My Cloud before may. */
  beside(origin: string): (() => Promise<OwnerSession>) | undefined
  /**
   * Signs in there once more after it has ended. "starting": soon; "withheld": the service has nothing of it for this
   * computer now; "gone": there is nothing left of it.
   */
  ended(origin: string): Promise<OwnerSession | 'starting' | 'withheld' | 'gone'>
  /** Every request fails while another folder's server runs. */
  readonly local: ServerHere
  /** This computer's copy stands still for a move. */
  frozen(): Promise<boolean>
  /** Nothing while this computer's server hasn't said who it is. */
  installation(): Promise<string | null>
  me(): Promise<ThisComputer | null>
  computer(): Promise<string>
  readonly send: Pick<
    CloudSend,
    'mirror' | 'mirrorable' | 'mirrorLeave' | 'sharedWith' | 'bringMade' | 'sendWritten' | 'sendAgain'
  >
  readonly state: MirrorState
  /** The person is in that team. */
  inTeam(id: string): boolean
  /** Whether a bot lives at a server of the person's, by that server's own word of now. False while it says nothing. */
  livesAt(server: string, bot: string): Promise<boolean>
  /** The bots that this computer takes to another place, or from there. */
  moving(): ReadonlySet<string>
  /** The way home holds the lease. */
  comingHome(): boolean
  /** This computer took on all that My Cloud ran. */
  everything(): boolean
  rejoin(keys: readonly string[]): 'under way' | 'stuck' | 'known' | 'no'
  joined(): void
  /** Nothing of what the person wanted to keep here is here any more: as on a new computer, My Cloud is home. */
  startAfresh(): void
  /** The bots have just begun to run here. */
  running(): void
  readonly clock: Clock
  readonly startWatch: StartWatch
  readonly log: Log
}
