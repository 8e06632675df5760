import type { ServerRequest } from '../../this-computer/workspaces/real-copy.ts'

const HERE = '/api/home-lease/here'
const FREEZE = '/api/move/freeze'

/**
 * The bots can be here without the app's own files, as on a new computer to which only their folder was copied. If they were
 * shared with a Cloud, they would wait for it for good: nobody here knows any more which one it is. It may go on with what they
 * do by themselves, so that this is off here. Answers whether they waited.
 */
export async function goOnAlone(request: ServerRequest): Promise<boolean> {
  const ask = async (route: string, method: string, json?: object) => {
    const answer = await request(route, { method, json })
    return answer.ok ? Object(await answer.json()) : {}
  }
  if ((await ask(HERE, 'GET')).state !== 'waiting') return false
  // Unless they live elsewhere.
  if ((await ask(FREEZE, 'GET')).frozen !== false) return false
  const { frozen } = await ask(FREEZE, 'DELETE', { automations: 'off' })
  return frozen === false && (await ask(HERE, 'POST', { v: 1, state: 'off', routines: {} })).state === 'off'
}
