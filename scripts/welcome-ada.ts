import { readFileSync } from 'node:fs'
import type { RunningPlace } from '../server/machine.ts'
import type { World } from '../server/world.ts'

/** Has a bot with a photo live at a place, where the others have only their initials. */
export async function welcomeAda({ fetch }: Pick<World, 'fetch'>, { origin, admit }: RunningPlace) {
  const signedIn = { authorization: '' }
  async function ask(method: string, path: string, body?: string | Buffer<ArrayBuffer>, type = 'application/json') {
    const headers = { ...signedIn, 'content-type': type }
    const answer = await fetch(origin + path, { method, headers, ...(body && { body }) })
    return (await answer.json()) as Record<'token' | 'path', string> & { readonly bots?: { readonly id: string }[] }
  }
  const { token } = await ask(
    'POST',
    '/api/auth/pair',
    JSON.stringify({ code: admit(undefined, { sessionMs: 60_000 }) }),
  )
  signedIn.authorization = `Bearer ${token}`
  if ((await ask('GET', '/api/bots')).bots?.some(({ id }) => id === 'ada')) return
  const photo = readFileSync(new URL('ada.jpg', import.meta.url))
  const { path } = await ask('POST', '/api/attachments', photo, 'image/jpeg')
  await ask('POST', '/api/bots', JSON.stringify({ id: 'ada', name: 'Ada', avatarUrl: `/api/${path}` }))
}
