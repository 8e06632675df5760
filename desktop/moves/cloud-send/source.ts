import { type CallOptions, readFile } from '../../cloud/sessions/owner-session.ts'
import { readJson } from '../../ground/requests.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { CloudSendError } from './outcome.ts'
import type { SendSource, TeamMove } from './pass.ts'
import type { Passes } from './passes.ts'

/** Asks the server whose things go as its owner. Fails only when nothing answered. */
export type AskSource = (
  route: string,
  options: CallOptions & { readonly method: 'GET' | 'DELETE'; readonly wholeMs?: number },
) => Promise<Response>

/** It is held in memory on its way, and whoever stands in for a server can send without end. */
export const MOST_BYTES = 2 ** 30

/**
 * The longest that a server may take to say something, for which it may have to read all files first: whatever else moves
 * waits meanwhile.
 */
const ANSWER_MS = 1_800_000

/** A server whose things go. */
export interface AskedSource {
  readonly ask: AskSource
  readonly secret: SendSource['secret']
  /** Kept with its things. */
  readonly passes?: Passes
  /** The most that it can have to say. Read, it takes twenty times the memory; too much of it would end the app. */
  readonly mostBytes?: number
}

const BOT = '[\\w-]{1,128}'
const SKILL = '[a-z0-9-]{1,64}'
const THREAD = '[\\w-]{1,200}'
const ENCODED = '[\\w%.-]'

/** All that a send may ask of its source, each route matched whole. With `scope`, a choice of bots narrows it. */
const ROUTES: readonly { readonly route: string; readonly scope?: true }[] = [
  { route: DESCRIPTOR },
  { route: '/api/cloud-send' },
  { route: '/api/cloud-send\\?move=1', scope: true },
  { route: '/api/cloud-send/manifest', scope: true },
  { route: '/api/cloud-send/chats', scope: true },
  { route: '/api/cloud-send/chats\\?attachments=1', scope: true },
  { route: `/api/cloud-send/kind\\?key=${ENCODED}{1,300}` },
  { route: '/api/cloud-send/memory' },
  { route: `/api/cloud-send/memory\\?bot=${BOT}` },
  { route: '/api/cloud-send/files', scope: true },
  { route: `/api/cloud-send/files\\?path=[\\w%.()~!*'-]{1,12000}&offset=\\d{1,16}&length=\\d{1,9}` },
  { route: `/api/cloud-send/chats/rows\\?thread=${THREAD}&after=\\d{1,16}&id=${ENCODED}{0,600}` },
  { route: `/api/cloud-send/chats/ids\\?thread=${THREAD}&from=\\d{1,9}` },
  { route: '/api/cloud-send/chats/attachment/[A-Za-z0-9-]{1,80}\\.[A-Za-z0-9]{1,10}' },
  { route: '/api/cloud-connections' },
  { route: '/api/connectors/connected' },
  { route: '/api/config' },
  { route: '/api/bots\\?messages=0' },
  { route: `/api/bots/${BOT}/skills` },
  { route: `/api/bots/${BOT}/skills/${SKILL}` },
  { route: `/api/bots/${BOT}/memory` },
  { route: `/api/bots/${BOT}/memory/file\\?path=${ENCODED}{1,200}` },
  { route: '/api/attachments/[A-Za-z0-9-]{1,80}\\.(png|jpg|gif|webp)' },
]
const matching = (routes: typeof ROUTES) => new RegExp(`^(${routes.map(({ route }) => route).join('|')})$`)
const ALLOWED = matching(ROUTES)
const SCOPED = matching(ROUTES.filter(({ scope }) => scope))
/** What a team's move adds, so that a route answers for its one bot. */
const ONE_BOT = new RegExp(`[?&]bot=${BOT}$`)

/** Reads what goes from its server, and nothing else of it. */
export function createSource({
  ask,
  secret,
  mostBytes,
  scope,
}: AskedSource & {
  /** Names a choice of bots that its server knows. */
  readonly scope?: string | null
}): SendSource {
  return {
    async json(route, options) {
      check(route, route.replace(ONE_BOT, ''))
      const asked = scope && SCOPED.test(route) ? withQuery(route, 'scope', scope) : route
      const answer = await ask(asked, { ...options, wholeMs: ANSWER_MS, method: 'GET' }).catch(() => undefined)
      if (!answer?.ok) throw noAnswerHere()
      const said = await jsonOf(answer, mostBytes)
      if (said === undefined) throw noAnswerHere()
      return said
    },
    async bytes(route) {
      check(route, route.replace(ONE_BOT, ''))
      return readFile(await ask(route, { method: 'GET' }), MOST_BYTES)
    },
    async remove(route) {
      check(route)
      const { ok, status } = await ask(route, { method: 'DELETE' })
      return { ok, status }
    },
    secret,
  }
}

/** What a source says; nothing when it is no JSON, or far more than it can have to say. */
export async function jsonOf(answer: Response, mostBytes = MOST_BYTES): Promise<unknown> {
  const read = await readJson(answer, mostBytes).catch(() => 'broken off')
  return typeof read === 'string' ? undefined : read.json
}

function check(...forms: string[]) {
  if (!forms.some((route) => ALLOWED.test(route))) throw new CloudSendError('invalid', 'Unsupported local request.')
}

export const withQuery = (route: string, name: string, value: string) =>
  `${route}${route.includes('?') ? '&' : '?'}${name}=${encodeURIComponent(value)}`

/** A route that lists more than the one bot of a team's move, kept to it. */
export const scopedTo = (team: TeamMove | undefined) => (route: string) =>
  team ? withQuery(route, 'bot', team.bot) : route

export const noAnswerHere = () =>
  new CloudSendError('local', 'Marlzelk on this computer did not answer. Try again in a moment.')
