import type { Fetch } from '../../desktop/ground/requests.ts'
import type { RunningPlace } from '../../server/machine.ts'
import type { World } from '../../server/world.ts'

/** The app's window in a world without sockets: its requests, and its sign-ins at each place. */
export function openWorldWindow({ fetch }: Pick<World, 'fetch'>) {
  const cookies = new Map<string, string>()
  const removed = new Set<(domain: string) => void>()

  return {
    fetch: (async (url, init) => {
      const headers = new Headers(init.headers)
      const cookie = cookies.get(new URL(url).origin)
      if (init.credentials === 'include' && cookie) headers.set('cookie', cookie)
      return fetch(url, { ...init, headers })
    }) satisfies Fetch,
    async signIn({ origin, admit }: Pick<RunningPlace, 'origin' | 'admit'>, as?: Parameters<RunningPlace['admit']>[1]) {
      const body = JSON.stringify({ code: admit(undefined, as), label: 'The window', cookie: true })
      const answer = await fetch(`${origin}/api/auth/pair`, { method: 'POST', body })
      cookies.set(origin, answer.headers.get('set-cookie')?.split(';')[0] ?? '')
    },
    signOut({ origin }: Pick<RunningPlace, 'origin'>) {
      cookies.delete(origin)
      for (const tell of removed) tell(new URL(origin).hostname)
    },
    /** As the platform tells of each removed cookie. */
    onSignedOut: (tell: (domain: string) => void) => void removed.add(tell),
  }
}
