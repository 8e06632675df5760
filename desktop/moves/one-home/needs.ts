import type { CallOptions, CloudAnswer, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import type { BotMove } from '../bot-moves/move-record.ts'
import type { MoveCheck } from '../cloud-send/check/check.ts'
import type { CheckOptions, SendOptions } from '../cloud-send/cloud-send.ts'
import type { SendSummary } from '../cloud-send/kinds.ts'
import type { MirrorOptions } from '../cloud-send/mirror/mirror.ts'
import type { SendOutcome } from '../cloud-send/outcome.ts'
import type { CloudSendSnapshot } from '../cloud-send/snapshot.ts'
import type { LeaseUser } from './move-lease.ts'

/** The person's home to be, as the hosted service tells of it now; nothing while nobody is signed in. */
export interface OneHomeCloud {
  readonly origin: string | null
  readonly machine: string | null
  readonly account: string
  readonly id?: string
  /** Where it answered before it moved to another provider. */
  readonly formerOrigins?: readonly string[]
  /** A server of the person's own, by the name that they know it by. */
  readonly name?: string
  readonly ready: boolean
  /** The service lets this account move. */
  readonly moves: boolean
  /** Kept only until it is deleted. */
  readonly ended: boolean
  /** It runs nothing, by the service's own word, until it is paid for or started again. */
  readonly stopped?: boolean
  readonly paid: boolean
  /** The one computer to which an ended Cloud's things come home. */
  readonly homecoming?: { readonly installationId: string; readonly name: string }
  /** The service's id for this app's sign-in. */
  readonly signIn?: string
  /** The service answered this sign-in just now: its word on Clouds counts. */
  readonly verified: boolean
}

/** Work that keeps this computer from stopping: whose it is, if it has a name, and what it is. */
export interface BusyHere {
  readonly busy: string
  readonly what?: string
}

/** What this computer's server says of its stop. */
export interface FreezeMarker {
  readonly frozen: boolean
  /** The Cloud, or the name of the server, that it stopped for. */
  readonly cloud?: string
  readonly place?: string
}

/** This computer's own copy of the workspace. Every request fails while another folder's server answers. */
export interface HomeHere {
  call(method: string, route: string, body?: unknown, options?: CallOptions): Promise<CloudAnswer>
  /** Fails unless it is answered well. */
  json(route: string): Promise<unknown>
  /** Nothing for what isn't there. Fails while nobody can tell. */
  bytes(route: string, options?: CallOptions): Promise<Uint8Array | undefined>
  upload(route: string, bytes: Uint8Array<ArrayBuffer>, type?: string): Promise<CloudAnswer>
  /** A server of the person's own is named as well. */
  freeze(origin: string, place?: string): Promise<{ readonly frozen: true } | BusyHere>
  /** `moved`: the bots worked elsewhere meanwhile, and did what fell due. */
  unfreeze(how?: { readonly automations?: 'off'; readonly moved?: true }): Promise<void>
  frozen(): Promise<boolean>
  marker(): Promise<FreezeMarker>
  /** Deletes the copy that a move left behind. */
  forget(): Promise<void>
}

/** How bringing a Cloud's backup home went. */
export type BroughtHome =
  /** Put in place when the app opens again; with what was switched on there. */
  { readonly restored: string; readonly switches: ReadonlyMap<string, boolean> } | NothingYet

/** A Cloud that can't give its backup now, with how long to wait, or never again. */
type NothingYet = { readonly later: number } | { readonly deleted: true }

/** What a Cloud had when it made its backup. */
export interface HeldThere {
  /** The bots and rooms, also those that had gone on. */
  readonly residents: ReadonlySet<string>
  /** What it had for a send to compare. */
  readonly items: SendSummary['items']
  /** The computers whose bots moved there, if it names any. */
  readonly movers: readonly string[] | undefined
}

/** A Cloud's backup on its way home. */
export interface BackupHome {
  /** Fetches it, so that the Cloud need rest only for a moment. It stays staged until it is put in place or dropped. */
  stage(): Promise<
    | {
        readonly switches: ReadonlyMap<string, boolean>
        /** Automations that never run here: somebody else wrote them. */
        readonly confined: readonly string[]
      }
    | NothingYet
  >
  /** `keep` hears what the backup has, and keeps what is here: nothing that comes after it is replaced. */
  bring(keep?: (there: HeldThere) => Promise<unknown>): Promise<BroughtHome>
  /** The next one is fetched anew. */
  drop(): void
}

/** This computer, as the hosted service and Clouds know it. */
export interface ThisComputer {
  readonly holder: string
  readonly environmentId: string
  readonly names: readonly string[]
}

/** All that the one move to a home touches. What is optional doesn't happen for every home. */
export interface OneHomeNeeds {
  /** The saved sign-in is restored, or there is none. Until then nobody seems signed in, and nothing may follow from that. */
  signInKnown(): boolean
  cloud(): OneHomeCloud | null
  readonly send: {
    move(options: Pick<SendOptions, 'final' | 'files' | 'scope'>): Promise<SendOutcome>
    check(options: CheckOptions): Promise<MoveCheck>
    /** Sends what keeps the Cloud in step, and nothing secret. */
    mirror(options: MirrorOptions): Promise<unknown>
    switches(): ReadonlyMap<string, boolean>
    snapshot(): CloudSendSnapshot
    known(): readonly string[]
    /** Whether an item goes at all; one that was removed there goes as new. */
    setItem(key: string, on: boolean): unknown
    /** App events and sign-ins that the Cloud has taken are let go of here. Answers whether nothing is left. */
    letGo(): Promise<boolean>
    /** Whether the Cloud at this address has taken none. */
    tookNothing(from: string): boolean
    /** The Cloud stops using them instead: the move is given up. Answers whether nothing is left. */
    takeBack(): Promise<boolean>
  }
  readonly local: HomeHere
  /** Whether this computer's own copy is what answers. */
  ownCopy(): boolean
  /** Another workspace gives way to it, unless its bots are at work. `comingHome`: all bots should be here in a moment. */
  readonly ownCopyBack?: (why: { readonly comingHome: boolean }) => Promise<unknown>
  /** It sleeps, and whoever asks it wakes it. */
  readonly asleep?: () => boolean
  /** At the home that they move to. */
  session(): Promise<OwnerSession>
  readonly lease?: LeaseUser
  /** Nobody else is signed in on this computer beside the account in use. */
  readonly isOnlyAccount?: () => boolean
  /** The person is asked which bots go: no first move starts. */
  readonly choosing?: () => Promise<boolean>
  /** The service's word that a Cloud of this account's is gone. */
  readonly gone?: (origin: string) => Promise<'deleted' | 'ended' | null>
  /** When the person last typed or clicked in the window, by the time of day. */
  lastInput(): number
  /**
   * The time of day by the hosted service's clock. This computer's own may be wrong, and nothing is deleted for good by that.
   */
  readonly today?: () => number
  /** How long nobody has used this computer at all; nothing where the system can't tell. */
  idle(): number | undefined
  installation(): Promise<string | null>
  me(): Promise<ThisComputer | null>
  readonly version: string
  /** The backup of an ended Cloud comes home. */
  readonly again?: BackupHome
  /** The bots that this computer has ever taken on from the Cloud into teams that the person is in. */
  readonly inTeams?: () => readonly Pick<BotMove, 'bot' | 'team'>[]
  /** Whether it takes this bot into a team all the same, or has done so. */
  readonly goesOn?: (botId: string) => boolean
  /** The folder for what the person writes here before that takes the place of everything. */
  readonly written?: string
  /** The backup of a Cloud that goes on. */
  readonly keepHome?: BackupHome
  readonly lend?: (folders: readonly string[]) => Promise<void>
  readonly phone?: { paired(): Promise<boolean>; start(): Promise<void> }
  openHome(): void
  openLocal(): void
  /** Closes the app and opens it again. */
  restart(): void
  /** Whoever comes home is not welcomed as a newcomer. */
  readonly settled?: () => Promise<void>
  /** True once the service has taken it. */
  readonly reportMove?: () => Promise<boolean>
  readonly reportKept?: () => Promise<boolean>
  /** Whether bots may come home by themselves here. */
  readonly auto?: () => boolean
}
