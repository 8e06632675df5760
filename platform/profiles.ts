import type { Off } from './events.ts'
import type { Frame, Page } from './pages.ts'

export interface Profiles {
  /** The session of a partition, made on first use; the app's own without a name. */
  get(partition?: string): Profile
  /** Tells of each session as it is made, before it loads anything. The app's own is told too. */
  onMade(run: (profile: Profile) => void): Off
  /**
   * Each of these origins gets storage of its own, though its pages live in the app's own session. What is asked of that
   * session counts there too, and it has the cookies that requests of the app's own to that origin send. No other page
   * there can reach, end or choose what the person has at another one.
   */
  keepApart(isApart: (origin: string) => boolean): void
  /** Whether this computer finds an address for a host's name now, its hosts file included. */
  resolves(host: string): Promise<boolean>
  /** Whether a host is this computer by its own name or network address. */
  isHere(host: string): boolean
  /**
   * Whether another program answers at this address of this computer than the server at which the person is signed in. It
   * gets nothing with a sign-in, and no page of it opens, until what that origin had stored is cleared.
   */
  isTaken(origin: string): Promise<boolean>
}

/** One session: its cookies, storage, network rules and permissions. */
export interface Profile {
  /** Undefined for the app's own. */
  readonly partition: string | undefined
  /**
   * By the network as the session's pages have it, and with its cookies, which the answer may change. Its `redirect`,
   * `credentials`, `signal` and `origin` header count. It waits for an answer as long as its signal lets it.
   */
  fetch(url: string, init?: RequestInit): Promise<Response>
  /** By the same network, with these headers alone. */
  readonly openSocket: OpenSocket
  readonly cookies: Cookies
  /** One origin's data, or that of all by "*": all of it without kinds. */
  clear(what: { readonly origin: string; readonly kinds?: readonly StoredKind[] }): Promise<void>
  /** What pages of an origin keep in their local storage. Nobody is asked there. */
  readStorage(origin: string): Promise<Readonly<Record<string, string>>>
  /** Puts this in place of what has the same name there; what is undefined is removed. */
  changeStorage(origin: string, changes: Readonly<Record<string, string | undefined>>): Promise<void>
  clearCache(): Promise<void>
  /** Forgets the addresses of host names, so that the next request looks them up again. */
  clearHostCache(): Promise<void>
  /** Such as "socks5://127.0.0.1:1080"; undefined for the system's own. "<-loopback>" in `bypass` sends this computer's addresses there too. */
  setProxy(server: string | undefined, bypass?: string): Promise<void>
  userAgent(): string
  /** Kept from launch to launch. */
  setSpellcheck(on: boolean): void
  spellcheck(): boolean
  /**
   * Asked before each request to this computer (loopback addresses in any spelling, WebSockets included).
   * Refuse it, or give the headers to add; a page can neither see nor send them.
   */
  localRequests(rule: (request: LocalRequest) => 'refuse' | Readonly<Record<string, string>> | undefined): Off
  /** Tells of a page's request to this computer that has waited long for its answer to begin, also when the page gave up. */
  onUnanswered(run: (url: string) => void): Off
  /** Tells of each answered request whose address starts with `https:` and whose path starts so. */
  onAnswered(
    path: string,
    run: (answer: { readonly url: string; readonly status: number; readonly page: Page | undefined }) => void,
  ): Off
  /** Without rules every permission is refused. `ask` may wait for the person; `check` answers at once. */
  setPermissions(rules: {
    ask(request: PermissionRequest): boolean | Promise<boolean>
    check(request: PermissionRequest): boolean
  }): void
  /** Who may see the screen. No rule, or no answer: nobody. */
  setDisplayCapture(rule: (request: CaptureRequest) => Promise<CaptureAnswer | undefined>): void
  /** Told of each download before anything is written, and decides about it before it returns. */
  onDownload(run: (download: Download) => void): Off
}

/** `end` breaks it off at once. Its own `close` would wait for a server that has fallen silent. */
export type OpenSocket = (
  url: string,
  headers: Readonly<Record<string, string>>,
) => Promise<{ readonly socket: WebSocket; end(): void }>

export type StoredKind = 'cookies' | 'local-storage' | 'indexed-db' | 'cache-storage' | 'service-workers' | 'files'

export interface Cookie {
  readonly name: string
  readonly value: string
  readonly domain: string
  /** No other server on that host gets it. One for a whole domain has none. */
  readonly port?: number
  readonly path: string
  readonly secure: boolean
  readonly httpOnly: boolean
  readonly sameSite?: 'strict' | 'lax' | 'none'
  /** Seconds since 1970; a cookie of the session without it. */
  readonly expires?: number
}

export interface Cookies {
  /** All that a request to this address would send; every one without an address. */
  list(url?: string): Promise<Cookie[]>
  /** Fails when the engine refuses the cookie. */
  set(url: string, cookie: Partial<Cookie> & Pick<Cookie, 'name' | 'value'>): Promise<void>
  remove(url: string, name: string): Promise<void>
  onRemoved(run: (cookie: Pick<Cookie, 'name' | 'domain'>) => void): Off
}

export interface LocalRequest {
  readonly url: string
  /** Lower-case names. The engine's own `origin` and `sec-fetch-…` tell who asks; a page can't forge them. */
  readonly headers: Readonly<Record<string, string | undefined>>
}

export interface PermissionRequest {
  readonly page: Page | undefined
  /** "media", "notifications", "clipboard-read", "clipboard-sanitized-write", "fullscreen", "pointerLock", … */
  readonly name: string
  /** The asking frame's address. */
  readonly url: string
  readonly isMainFrame: boolean
  /** For "media": "audio", "video". None before a screen capture. */
  readonly mediaTypes?: readonly string[]
}

export interface CaptureRequest {
  readonly frame: Frame | undefined
  readonly origin: string
  readonly gesture: boolean
  readonly audio: boolean
  readonly video: boolean
}
export interface CaptureAnswer {
  /** The id of a screen from `Desk.screens`. */
  readonly screen?: string
  /** What the computer plays, as sound. */
  readonly sound?: boolean
}

/** `no-room`: the disk has too little for it. */
type DownloadEnd = 'completed' | 'cancelled' | 'interrupted' | 'no-room'

export interface Download {
  readonly page: Page | undefined
  /** The address asked for and each one it led to. */
  readonly urls: readonly string[]
  /** Empty for a file that a page made itself. */
  readonly type: string
  readonly name: string
  /** When the person had last pressed something on a page of the session. Zero if they never had. */
  readonly lastPress: number
  /**
   * Saves there without a question, or at the other path where that can't be: its disk may be away by then. Without it, or a
   * proposal, the download is cancelled.
   */
  saveTo(path: string, otherwise?: string): void
  /** Asks the person where, proposing this path. */
  proposeTo(path: string): void
  cancel(): void
  onProgress(run: (got: { readonly received: number; readonly total: number }) => void): Off
  readonly ended: Promise<{ readonly state: DownloadEnd; readonly path: string }>
}
