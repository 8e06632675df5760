import type { Child } from '../../../platform/children.ts'

/** The ports that this app's server uses, in this order. Each is an origin, with page storage of its own. */
export const DESKTOP_PORTS = [8799, 18799, 28799] as const
/**
 * Where other programs hold all of those: on a computer that many people share, each has one that stays theirs, with all
 * that their pages keep. 0 is any that is free.
 */
export const SPARE_PORTS = [20_000 + ((process.getuid?.() ?? 0) % 8_000), 0] as const

/** Where another computer's answers come in while this app is that one's window. */
export const RELAY_PORTS = [8798, 18798, 28798] as const

/** What the desktop knows of its server now: one record for the launch, changed by the launcher and the supervisor. */
export interface LocalServer {
  port: number
  ready: boolean
  /** The ready child. */
  proc: Child | undefined
  /** Whether the last start found no port at all. */
  conflictOnly: boolean
  /** Whether a child that was told to stop still lives: nothing may start beside it. */
  stuck: boolean
  /**
   * The token of a relay to another computer that has the port in place of a server. It answers the window alone: to all else
   * here, that one's bots would pass for this computer's.
   */
  relayToken?: string
}

/**
 * Whether requests may go to the server's port now: it is ready, and no other program has taken its port. In development
 * somebody else starts the server, and answers for it.
 */
export const isServing = ({ ready, proc, port }: Pick<LocalServer, 'ready' | 'proc' | 'port'>): boolean =>
  ready && (proc?.listensOn(port) ?? true)

export const createLocalServer = ({ packaged }: { packaged: boolean }): LocalServer => ({
  port: DESKTOP_PORTS[0],
  ready: !packaged,
  proc: undefined,
  conflictOnly: false,
  stuck: false,
})
