import { type EnvironmentsState, LOCAL_ID, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** All that the rail's circles are made from. */
export interface RailFacts<Session, Account, Workspace, Status> {
  readonly saved: EnvironmentsState
  /** The place of the person's own where their bots live; none for this computer. */
  readonly home: string | undefined
  /** My Cloud's address. */
  readonly mine: string | undefined
  readonly state: Session | undefined
  /** The other accounts that are signed in here. */
  readonly accounts: readonly Account[]
  /** This computer's own workspaces. */
  readonly profiles: readonly Workspace[]
  /** What the way back to this computer's own copy waits for. */
  readonly computerSettling: string | undefined
  readonly together: { readonly on: boolean; readonly profile: string | undefined } | undefined
  /** Whether messages wait in a place. */
  waiting(id: string): boolean
  /** How a saved server was when it was last looked at. */
  reach(id: string): Status | undefined
  /** Whether a server can become the person's home. */
  offers(entry: RemoteEntry): boolean
}

interface Needs<Circle, Session, Account, Workspace, Status> {
  readonly places: Pick<SavedPlaces, 'current'>
  readonly railPlaces: (facts: RailFacts<Session, Account, Workspace, Status>) => readonly Circle[]
  /** Whether this app only shows another computer. */
  readonly isRemoteClient: () => boolean
  /** My Cloud's, once the person's bots live there. */
  readonly cloudHome: () => string | undefined
  readonly myCloud: () => string | undefined
  readonly session: () => Session | undefined
  readonly otherAccounts: () => readonly Account[]
  readonly hasMessages: (id: string) => boolean
  readonly serverStatus: () => readonly Status[]
  /** A server of the person's own that is their home, or could be. */
  readonly ownHome: {
    origin(): string | undefined
    offers(entry: RemoteEntry): boolean
    /** Asks the servers whose they are, when that was long ago. */
    refresh(): unknown
  }
  readonly workspaces: {
    offered(facts: { readonly activeLocal: boolean }): readonly Workspace[]
    settling(): string | undefined
    running(): string | undefined
  }
  /** The one list of bots from several places, where it is offered. */
  readonly placesTogether: () => { readonly on: boolean } | undefined
}

/** The rail's circles as everything stands now. */
export const createRailList =
  <Circle, Session, Account, Workspace, Status extends { readonly id: string }>(
    needs: Needs<Circle, Session, Account, Workspace, Status>,
  ) =>
  (): readonly Circle[] => {
    const { places, isRemoteClient, ownHome, workspaces } = needs
    ownHome.refresh()
    const saved = places.current()
    const status = ifPossible(needs.serverStatus)
    const together = needs.placesTogether()
    return needs.railPlaces({
      saved,
      home: needs.cloudHome() ?? ownHome.origin(),
      mine: needs.myCloud(),
      state: isRemoteClient() ? undefined : needs.session(),
      accounts: needs.otherAccounts(),
      profiles: workspaces.offered({ activeLocal: saved.activeId === LOCAL_ID }),
      computerSettling: workspaces.settling(),
      together: together && { on: together.on, profile: workspaces.running() },
      waiting: needs.hasMessages,
      reach: (id) => status.find((row) => row.id === id),
      offers: (entry) => !isRemoteClient() && ownHome.offers(entry),
    })
  }

/** The rail is drawn without what can't be told. */
function ifPossible<Row>(list: () => readonly Row[]): readonly Row[] {
  try {
    return list()
  } catch {
    return []
  }
}
