import type { Fetch } from '../../ground/requests.ts'
import { refusal } from './refusals.ts'

/** The organization's account with its storage, in whatever region. */
const ACCOUNT = /^([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)*[0-9a-f]{32}(\.(eu|us|fedramp))?\.r2\.cloudflarestorage\.com$/
const LINK_MAX_MS = 15 * 60_000
const ETAG = /^("?)[0-9a-f]{32}\1$/

/** An address that the portal signed, by which whoever has it reaches one object for a while. */
interface Link {
  readonly url?: unknown
  readonly expiresAt?: unknown
}

/** The organization's storage, which knows nobody: only what a signed address allows can be read or written there. */
export function createStorage({ fetch, now }: { readonly fetch: Fetch; readonly now: () => number }) {
  function addressIn({ url, expiresAt }: Link): string {
    const isLive = Number.isSafeInteger(expiresAt) && Number(expiresAt) > now()
    if (!isLive || Number(expiresAt) > now() + LINK_MAX_MS) throw refusal('linkTime')
    const address = typeof url === 'string' ? URL.parse(url) : null
    if (!address) throw refusal('noAddress')
    const { protocol, port, hostname, username, password, hash } = address
    if (protocol !== 'https:' || port || username || password || hash || !ACCOUNT.test(hostname))
      throw refusal('otherAddress')
    return address.href
  }

  /** Nothing of the app's or the portal's goes along, and nobody is followed elsewhere. */
  async function send(link: Link, init: RequestInit): Promise<Response> {
    const answer = await fetch(addressIn(link), {
      ...init,
      redirect: 'manual',
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
    })
    if (answer.status < 300 || answer.status >= 400) return answer
    await answer.body?.cancel()
    throw refusal('redirected')
  }

  return {
    /** Whether it leads to the storage, and still does. */
    check: (link: Link) => void addressIn(link),
    get: (link: Link, signal: AbortSignal) => send(link, { signal }),
    /** Answers by which mark the storage knows this part, exactly as it says it. */
    async put(link: Link, part: Blob, signal: AbortSignal): Promise<string> {
      const answer = await send(link, { method: 'PUT', body: part, signal })
      await answer.body?.cancel()
      const etag = answer.headers.get('etag') ?? ''
      if (!answer.ok || !ETAG.test(etag)) throw refusal('notUploaded')
      return etag
    },
  }
}
export type Storage = ReturnType<typeof createStorage>
