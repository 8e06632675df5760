import type { Off } from './events.ts'
import type { Frame, Page } from './pages.ts'

/** Who asks. The layer itself knows it; nothing here comes from the page. */
export interface Sender {
  readonly page: Page
  /** Gone when the frame was, by the time its message came. */
  readonly frame: Frame | undefined
}

/**
 * Where the messages of all bridges arrive, by channel.
 * Values are records, lists, texts, numbers, booleans, null, undefined and byte arrays.
 */
export interface Hub {
  /** One handler a channel. What it throws reaches the page as the failure of its call, text included. */
  answer(channel: string, run: (from: Sender, ...values: unknown[]) => unknown): Off
  /** The page stands still until the handler returns, so it must answer from memory. */
  answerNow(channel: string, run: (from: Sender, ...values: unknown[]) => unknown): Off
  hear(channel: string, run: (from: Sender, ...values: unknown[]) => void): Off
}

/** What a bridge script is given as `shell`. */
export interface BridgeWorld {
  /** The page's switches, as the app gave them for this document. */
  readonly switches: readonly string[]
  /** Puts an object of functions and plain values into the page, under this global name. */
  expose(name: string, value: object): void
  /** Fails with `Error invoking remote method '<channel>': <error name>: <message>`. */
  call(channel: string, ...values: unknown[]): Promise<unknown>
  /** Asks and waits; the page stands still meanwhile. */
  callNow(channel: string, ...values: unknown[]): unknown
  tell(channel: string, ...values: unknown[]): void
  on(channel: string, run: (...values: unknown[]) => void): Off
  /** Whether the person is acting on the page right now (a click or a key just before). */
  personActs(): boolean
  /** Where a file that the person chose or dropped lies; "" when nobody knows. */
  pathOf(file: object): string
}
