import { createEmitter } from '../emitter.ts'
import { type NewCookie, sentTo } from '../linux/profiles/cookies.ts'
import type { Cookie, Cookies } from '../profiles.ts'

/** One session's cookies. */
export function createCookies() {
  const events = createEmitter<{ removed: Pick<Cookie, 'name' | 'domain'> }>()
  let kept: Cookie[] = []

  const forget = (goes: (cookie: Cookie) => boolean) => {
    const gone = kept.filter(goes)
    kept = kept.filter((cookie) => !goes(cookie))
    for (const { name, domain } of gone) events.emit('removed', { name, domain })
  }
  const dropOld = () => forget(({ expires }) => expires !== undefined && expires * 1000 <= Date.now())

  const cookies: Cookies = {
    async list(url) {
      dropOld()
      return url === undefined ? [...kept] : kept.filter(sentTo(new URL(url)))
    },
    async set(url, cookie) {
      if (!/^https?:/.test(url) || /[;\r\n]/.test(cookie.name + cookie.value)) {
        throw new Error(`the cookie "${cookie.name}" was refused`)
      }
      await write(url, cookie)
    },
    async remove(url, name) {
      const sent = sentTo(new URL(url))
      forget((cookie) => cookie.name === name && sent(cookie))
    },
    onRemoved: (run) => events.on('removed', run),
  }

  async function write(url: string, given: NewCookie) {
    const cookie = { domain: new URL(url).hostname, path: '/', secure: false, httpOnly: false, ...given }
    const isSame = ({ name, domain, path }: Cookie) =>
      name === cookie.name && domain === cookie.domain && path === cookie.path
    const at = kept.findIndex(isSame)
    kept.splice(at < 0 ? kept.length : at, 1, cookie)
    dropOld()
  }

  return {
    cookies,
    write,
    /** Forgets those of one origin's host, or all by "*". */
    clear: (origin: string) =>
      forget(({ domain }) => origin === '*' || domain.replace(/^\./, '') === new URL(origin).hostname),
  }
}
