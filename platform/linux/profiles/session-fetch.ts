import type { Cookies } from '../../profiles.ts'
import { type NewCookie, readSetCookie } from './cookies.ts'

const redirects = new Set([301, 302, 303, 307, 308])
/** What speaks for the person, and so goes to the address it was given for alone. */
const personal = ['authorization', 'cookie', 'proxy-authorization', 'origin']

/**
 * A fetch that sends a session's cookies and keeps those that answers set. Redirects are followed here, one by one,
 * so that each hop gets the cookies of its own address.
 */
export function createSessionFetch({
  cookies,
  write,
  userAgent,
  changed,
  fetch = globalThis.fetch,
  now = Date.now,
}: {
  cookies: Pick<Cookies, 'list'>
  write(url: string, cookie: NewCookie): Promise<unknown>
  userAgent(): string
  /** Cookies were written. */
  changed(): void
  fetch?: typeof globalThis.fetch
  now?: () => number
}) {
  async function keep(url: URL, answer: Response) {
    const lines = answer.headers.getSetCookie()
    if (!lines.length) return
    for (const line of lines) {
      const cookie = readSetCookie(line, url, now())
      if (cookie) await write(url.href, cookie).catch(() => {}) // a browser drops a cookie it can't take
    }
    changed()
  }

  return async (address: string, init: RequestInit = {}): Promise<Response> => {
    const { redirect = 'follow', credentials, ...request } = init
    const headers = new Headers(init.headers)
    if (!headers.has('user-agent')) headers.set('user-agent', userAgent())
    let own = headers.get('cookie')
    let url = new URL(address)

    for (let hop = 0; hop <= 20; hop++) {
      request.signal?.throwIfAborted()
      const sent = credentials === 'omit' ? [] : await cookies.list(url.href)
      const line = [own, ...sent.map(({ name, value }) => (name ? `${name}=${value}` : value))]
        .filter(Boolean)
        .join('; ')
      if (line) headers.set('cookie', line)
      else headers.delete('cookie')
      const answer = await fetch(url.href, { ...request, headers, redirect: 'manual' })
      if (credentials !== 'omit') await keep(url, answer)

      const to = redirects.has(answer.status) ? answer.headers.get('location') : null
      if (to === null || redirect === 'manual') return answer
      await answer.body?.cancel()
      if (redirect === 'error') throw new TypeError(`${url.origin} redirected a request that may not be`)

      const next = new URL(to, url)
      if (!/^https?:$/.test(next.protocol)) throw new TypeError(`${url.origin} redirected to ${next.protocol}`)
      if (next.origin !== url.origin) {
        own = null
        for (const name of personal) headers.delete(name)
      }
      const method = request.method?.toUpperCase() ?? 'GET'
      if (answer.status === 303 ? method !== 'HEAD' : answer.status < 303 && method === 'POST') {
        request.method = 'GET'
        delete request.body
        for (const name of ['content-type', 'content-length', 'content-encoding', 'content-language'])
          headers.delete(name)
      } else if (request.body instanceof ReadableStream) {
        throw new TypeError(`${url.origin} redirected a request whose body can't be sent again`)
      }
      url = next
    }
    throw new TypeError(`${url.origin} redirects too often`)
  }
}
