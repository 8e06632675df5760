import type { Asked, Row } from '../http.ts'
import { refused } from '../http.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { Sessions } from './sessions.ts'

/** What these requests say of whose they are. Each was read by its row's own form. */
interface Body {
  readonly id: string
  readonly key: string
  readonly record: { readonly botId?: string }
  readonly conversations: readonly { readonly threadId: string; readonly bot?: string }[]
}
type ByGuest = Omit<Asked, 'body'> & { readonly body: Body }
type Named = readonly (string | null | undefined)[]

/** All that a bot on its way into a team may have done there, and the bots that each request names. */
function routesOf(owner: (thread: string) => string | undefined): Record<string, (asked: ByGuest) => Named> {
  const asked = ({ query }: ByGuest) => [query.get('bot')]
  const inPath = ({ path }: ByGuest) => [path.id]
  const ofThreads = ({ body }: ByGuest) => body.conversations.flatMap(({ threadId }) => owner(threadId) ?? [])
  return {
    'GET /api/cloud-send': asked,
    'GET /api/cloud-send/manifest': asked,
    'GET /api/cloud-send/files': asked,
    'GET /api/cloud-send/chats': asked,
    'POST /api/cloud-send/files': ({ query }) => [query.get('path')?.split('/')[1]],
    'POST /api/cloud-send/chats': ({ body }) => body.conversations.map(({ bot }) => bot),
    'POST /api/cloud-send/chats/verify': ofThreads,
    'POST /api/cloud-send/chats/owner': ofThreads,
    'POST /api/cloud-send/chats/settings': ofThreads,
    'POST /api/cloud-send/chats/attachments': () => [],
    'POST /api/cloud-send/chats/attachment/:name': () => [],
    'POST /api/attachments': () => [],
    'PUT /api/cloud-send/kind': ({ body }) => [body.record.botId ?? body.key.replace(/^bot:/, '')],
    'POST /api/bots': ({ body }) => [body.id],
    'PATCH /api/bots/:id': inPath,
    'GET /api/bots/:id/skills': inPath,
    'GET /api/bots/:id/skills/:name': inPath,
    'POST /api/bots/:id/skill-template': inPath,
    'PATCH /api/bots/:id/skills/:name': inPath,
    'DELETE /api/bots/:id/skills/:name': inPath,
    'POST /api/team-move-in/:id/done': inPath,
  }
}

/** Opens these rows to a bot on its way, for itself alone. */
export function openToGuests(
  rows: readonly Row[],
  { sessions, workspace: { chats } }: { sessions: Sessions; workspace: Workspace },
): readonly Row[] {
  const routes = routesOf((thread) => chats.get(thread)?.bot)
  return rows.map((row) => {
    const named = routes[row.at]
    if (!named || row.who === 'anybody') return row
    return {
      ...row,
      who: [...row.who, 'guest'],
      answer(asked) {
        const { role, id = '' } = asked.caller
        const mine = role !== 'guest' || named(asked as ByGuest).every((bot) => bot === sessions.get(id)?.bot)
        return mine ? row.answer(asked) : refused(403, 'this is another bot’s')
      },
    }
  })
}
