import { letGoOfSignIn } from './carriers/connections/sign-ins.ts'
import { copyRoute } from './own-copy.ts'
import type { Pass } from './pass.ts'

/**
 * Lets go here of what only one place may hold, and the Cloud has taken: apps' events, and sign-ins that refresh
 * themselves. For the moment when a move switches. Answers whether nothing is left; otherwise it can be called again.
 * With `events`, only these go: the bots that stay here go on with everything else.
 */
export async function letGo(
  pass: Pick<Pass, 'source' | 'session' | 'record'>,
  events?: ReadonlySet<string>,
): Promise<boolean> {
  const { record } = pass
  const left = () => ({
    handed: [...record.all('handedEvents').keys()].filter((key) => !events || events.has(key)),
    signIns: events ? [] : record.value('release'),
  })
  const { handed, signIns } = left()
  // One that can't be let go of now is left for the next time.
  for (const key of handed) await letGoOfEvent(pass, key).catch(() => {})
  for (const { id } of signIns) await letGoOfSignIn(pass, id).catch(() => {})
  const still = left()
  return !still.handed.length && !still.signIns.length
}

async function letGoOfEvent({ source, session, record }: Parameters<typeof letGo>[0], key: string) {
  const { ok, own, status } = await session.call('GET', copyRoute(key))
  const isThere = ok && own
  if (!isThere && !(own && status === 404)) return
  if (isThere && !(await source.remove(copyRoute(key))).ok) return
  record.put('handedEvents', key, undefined)
}
