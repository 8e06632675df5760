import type { Child } from '../children.ts'
import type { Page } from '../pages.ts'

/** What the world around a shell does in the behaviours below, whether it is made up or real. */
export interface Hands {
  /**
   * An address of the test site. Every path answers an empty page, except that "/moved/x" leads on to "/x" and
   * "/silent" never answers.
   */
  site(path: string): string
  /** The same paths on a host of another name. */
  elsewhere(path: string): string
  /** An address that no engine opens, since its port is another service's. */
  readonly dead: string
  /** The headers of the last request that the site got for this path. */
  headers(path: string): Readonly<Record<string, string | undefined>> | undefined

  /** The bridge script that the hands below work through. */
  readonly bridge: string
  call(page: Page, channel: string, ...values: unknown[]): Promise<unknown>
  /** Asks while the page waits. */
  callNow(page: Page, channel: string, ...values: unknown[]): Promise<unknown>
  tell(page: Page, channel: string, ...values: unknown[]): Promise<void>
  /** The messages on the channel "news" that the page's bridge got, each as `["news", ...values]`. */
  heard(page: Page): Promise<unknown[][]>
  /** The switches of the page's present document. */
  switches(page: Page): Promise<unknown>

  /** A script in the page goes to this address. */
  follow(page: Page, url: string): Promise<void>
  /** A script in the page changes the address without leaving the document. */
  moveWithin(page: Page, url: string): Promise<void>
  /** A script in the page wants a new window. */
  openWindow(page: Page, url: string): Promise<void>
  setTitle(page: Page, text: string): Promise<void>
  /** Puts a frame into the page, which then goes on to a second address. */
  moveFrame(page: Page, first: string, second: string): Promise<void>
  /** Whether the page is granted notifications when it asks. */
  askToNotify(page: Page): Promise<boolean>
  /** A request by a script in the page: the answer's status, or "failed". */
  fetch(page: Page, url: string): Promise<number | 'failed'>
  crash(page: Page): Promise<void>

  /** The person presses this button in the next box. */
  answer(button: string): Promise<void>
  /** The person chooses the row with this id in the open menu. */
  choose(id: string): Promise<void>
  /** Starts a program that posts back all it hears, and exits with 7 when it hears "end". */
  startEcho(): Child
  /** The codes with which the process would have ended. */
  exits(): readonly number[]
}
