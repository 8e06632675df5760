import type { Clock } from '../../ground/clock.ts'
import { withoutMissing } from '../../ground/forms.ts'
import { createOneTimer } from '../../ground/one-timer.ts'
import type { ORGANIZATION_ENDED } from '../../ground/token-forms.ts'
import type { PackageLibrary } from '../packages/library.ts'
import type { Branding } from './branding.ts'
import type { SavedPolicy } from './policy.ts'
import type { PortalRequests } from './portal-requests.ts'
import { type PortalState, TEXTS, type TextCode } from './portal-state.ts'
import type { Grant, Identity } from './saved-grant.ts'
import type { Provider } from './session-answers.ts'

/** What this computer has of a sign-in. One value at a time, so that nobody is ever half signed in. */
export type SignIn =
  /** The file may hold one: nobody has read it yet, or it can't be read now. */
  | { readonly at: 'unread'; readonly tries: number; readonly reading?: Promise<PortalState> }
  | { readonly at: 'none' }
  /** The person is asked in the browser. */
  | { readonly at: 'asking'; readonly attempt?: Attempt }
  /** Issued, and not on the disk yet. */
  | { readonly at: 'saving'; readonly grant: Grant }
  | { readonly at: 'held'; readonly grant: Grant }
  | { readonly at: 'ending'; readonly done: Promise<PortalState> }
  /** It has ended, and its file couldn't be removed. */
  | { readonly at: 'stuck'; readonly ended: Grant | undefined }

export interface Attempt {
  readonly portalOrigin: string
  readonly deviceCode: string
  /** The portal's page on which the person approves it. */
  readonly page: string
  readonly expiresAt: number
  /** Milliseconds between two polls. */
  readonly interval: number
}

/** With what this computer's server uses the organization's models. */
interface Connection extends Identity {
  readonly token: string
  readonly expiresAt: number
  readonly organizationName: string
  readonly providers: readonly Provider[]
  /** The organization's own access has ended, for now. */
  readonly suspended?: typeof ORGANIZATION_ENDED
}

/** What the portal said last, as long as the server has it. */
interface Company {
  readonly connection: Connection
  readonly branding: Branding
  readonly cloudBackups: boolean
  /** Which packages it has now, as it says so. */
  readonly packages: unknown
}

/** From one reset to the next: what began in one turn changes nothing in another. */
export interface Turn {
  readonly number: number
  readonly signal: AbortSignal
  current(): boolean
}

/** Of a policy, together with whose it is and until when it counts. */
type PolicyMessage = SavedPolicy & Pick<Grant, 'organizationId' | 'expiresAt'>

/** This computer's server, which holds the bots to it. Each fails when that doesn't confirm. */
export interface Runtime {
  connection(connection: Connection | null): Promise<unknown>
  policy(policy: PolicyMessage | null): Promise<unknown>
  identity(identity: Identity): Promise<unknown>
}

/** What the organization publishes, which comes and goes with the sign-in. */
export type Packages = Pick<PackageLibrary, 'restore' | 'synchronized' | 'clear'>

interface Needs {
  readonly clock: Clock
  readonly packages: Packages
  readonly requests: PortalRequests
  readonly runtime: Runtime
  readonly onState: (state: PortalState) => void
}

/** What all that a sign-in with an organization can do has in common: its turn, its state, and the ways to portal and server. */
export function createPortalCore({ clock, packages, requests, runtime, onState }: Needs) {
  const timer = createOneTimer(clock)
  const closing = Promise.withResolvers<void>()
  let state: PortalState = { status: 'signed-out' }
  let signIn: SignIn = { at: 'unread', tries: 0 }
  let company: Company | undefined
  let closed = false
  let policyKnown = false
  let lifted = false
  let stop = new AbortController()
  let turn = newTurn(0)

  function newTurn(number: number): Turn {
    const made: Turn = { number, signal: stop.signal, current: () => !closed && made === turn }
    return made
  }

  /** Ends everything that is under way, but for revocations. */
  function reset(): Turn {
    timer.stop()
    stop.abort()
    stop = new AbortController()
    turn = newTurn(turn.number + 1)
    if (signIn.at === 'asking') signIn = { at: 'none' }
    return turn
  }

  const grant = () => (signIn.at === 'held' ? signIn.grant : undefined)
  const isLive = ({ expiresAt }: { readonly expiresAt: number }) => expiresAt > clock.now()

  function view(status: PortalState['status'], ...codes: readonly TextCode[]): PortalState {
    const held = company && grant()
    return withoutMissing({
      status,
      ...(codes.length > 0 && { message: codes.map((code) => TEXTS[code]).join(' '), messageCodes: codes }),
      ...(held &&
        company && {
          organization: { id: held.organizationId, name: company.connection.organizationName },
          email: held.email,
          deviceId: held.deviceId,
          expiresAt: held.expiresAt,
          branding: company.branding,
          providers: company.connection.providers,
          cloudBackups: company.cloudBackups,
        }),
    })
  }

  function policyMessage(): PolicyMessage | null {
    const held = grant()
    if (!held?.policy || !isLive(held)) return null
    const { policy, organizationId, expiresAt } = held
    return { ...policy, organizationId, expiresAt }
  }

  return {
    clock,
    timer,
    packages,
    requests,
    view,
    state: (): PortalState => structuredClone(state),
    publish(next: PortalState): PortalState {
      state = next
      onState(structuredClone(next))
      return structuredClone(next)
    },
    signIn: () => signIn,
    grant,
    isLive,
    become<Next extends SignIn>(next: Next): Next {
      signIn = next
      // It was read, or there is none: from now on the last word holds.
      policyKnown ||= next.at === 'held' || next.at === 'none'
      return next
    },
    turn: () => turn,
    reset,
    company: () => company,
    setCompany(next: Company | undefined) {
      company = next
    },
    policyKnown: () => policyKnown,
    /** Access has ended: the organization's rules end with it. */
    isLifted: () => lifted,
    setLifted(on: boolean) {
      lifted = on
    },
    /** None of these keeps anything else from going on. */
    tell: {
      policy: () => runtime.policy(policyMessage()).catch(() => {}),
      noPolicy: () => runtime.policy(null).catch(() => {}),
      identity: (identity: Identity) => runtime.identity(identity).catch(() => {}),
    },
    connect: runtime.connection,
    isClosed: () => closed,
    /** Settles once the app ends. */
    closing: closing.promise,
    close() {
      closed = true
      closing.resolve()
      reset()
    },
  }
}
export type PortalCore = ReturnType<typeof createPortalCore>

export interface GrantStore {
  /** Whether anything can be saved now. */
  available(): Promise<boolean>
  read(): Promise<unknown>
  /** Null removes it. */
  write(grant: Grant | null): Promise<void>
}
