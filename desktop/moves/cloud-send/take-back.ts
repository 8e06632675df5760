import { copyRoute } from './own-copy.ts'
import type { Pass } from './pass.ts'

/**
 * The Cloud stops using what only one place may hold, and this side goes on with it: the move is given up. Answers
 * whether nothing is left; otherwise it can be called again.
 */
export async function takeBack({ session, record }: Pick<Pass, 'session' | 'record'>): Promise<boolean> {
  let isAll = true
  for (const key of record.all('handedEvents').keys()) {
    const { ok, own, status } = await session.call('DELETE', copyRoute(key))
    if (!ok && !(own && status === 404)) {
      isAll = false
      continue
    }
    record.put('handedEvents', key, undefined)
    // A later move takes it there as new.
    record.put('sent', key, undefined)
  }
  // Which copy the Cloud has stays known, so that a later move can bring it a fresh one.
  for (const { id } of record.value('release')) {
    const route = `/api/mcp/servers/${id.slice('mcp:'.length)}`
    const { ok, own, status } = await session.call('PATCH', route, { enabled: false })
    if (!ok && !(own && status === 404)) isAll = false
  }
  return isAll
}
