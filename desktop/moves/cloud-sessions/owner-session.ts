/** What a Cloud or server said to one request. */
export interface CloudAnswer {
  readonly status: number
  readonly ok: boolean
  /** The decoded JSON; null when there was none. */
  readonly body: unknown
  /** Whether the server itself spoke: false for the page of a proxy, whatever its status. */
  readonly own: boolean
}

export interface CallOptions {
  /** The longest that it may take, for a request that asks for much work. */
  readonly timeoutMs?: number
}

/** The app signed in at one Cloud as its owner. Its token never leaves it. */
export interface OwnerSession {
  readonly origin: string
  /** Fails when nothing answered; every answer is a value. */
  call(method: string, route: string, body?: unknown, options?: CallOptions): Promise<CloudAnswer>
  upload(route: string, bytes: Uint8Array, type: string): Promise<CloudAnswer>
  /** The answer unread, for a download of any size. */
  fetch(route: string, init?: RequestInit & CallOptions): Promise<Response>
  /** Signs out, or gives the session back to whoever keeps it. */
  close(): Promise<void>
}
