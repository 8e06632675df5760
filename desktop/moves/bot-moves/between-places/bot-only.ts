import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { isRecord } from '../../../ground/forms.ts'
import type { Log } from '../../../ground/log.ts'
import { fileBot } from '../../cloud-send/bot-file.ts'
import { MOVE_BOT_PARTS } from '../../cloud-send/kinds.ts'
import { ACCESS, withoutRights } from '../../cloud-send/rights.ts'
import { type AskSource, jsonOf } from '../../cloud-send/source.ts'
import { readSummary } from '../../cloud-send/summary.ts'
import type { OtherEnd } from './move-place.ts'
import { CHATS_BYTES, createRoomLook, NO_ROOM } from './room-look.ts'

/** What belongs to a bot. App events depend on an app that stays behind, and so do they. */
const CARRIED: ReadonlySet<unknown> = new Set([
  ...['bot', 'skill', 'routine', 'webhook', 'imported-skill', 'library-skill'],
])
/** What any place says of a single bot, page by page. */
export const BOT_MOST_BYTES = 32 * 2 ** 20
const FOR_ALL: ReadonlySet<unknown> = new Set(['imported-skill', 'library-skill'])
const AUTOMATION = /^(routine|webhook):[\w-]{1,128}$/
/** The automations that move with their bot, and are switched on with it. */
export const isCarriedAutomation = (key: unknown): key is string => typeof key === 'string' && AUTOMATION.test(key)

const notTheBot = (message: string, more = {}) => Object.assign(new Error(message), { code: 'bot_only', ...more })
/** A secret that a send asks for. */
export const noSecret = () => Promise.reject(notTheBot('Nothing of yours but the bot moves.'))

type Fields = Readonly<Record<string, unknown>>
const list = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
const carriedItems = ({ items }: Fields) => list(items).filter((item) => CARRIED.has(Object(item).kind))

/** What is never asked for where the bot comes from, since it is the person's, and the answer that stands for it. */
const UNASKED: readonly { readonly path: string; readonly answer: object; readonly but?: string }[] = [
  { path: '/api/connectors/connected', answer: { services: {} } },
  {
    path: '/api/cloud-send/memory',
    answer: { v: 1, about: { learned: [], removed: [] }, teams: [] },
    but: 'bot',
  },
]
const CHATS = '/api/cloud-send/chats'
/** The bot's own conversations. Rooms have other bots in them, and stay. */
const chatsOf = (said: Fields, bot: string) => ({
  ...said,
  conversations: list(said.conversations).filter((one) => Object(one).bot === bot),
  rooms: [],
})
/** What lists more than the bot, and how it reads without that. */
const NARROWED: Readonly<Record<string, (said: Fields, bot: string) => object>> = {
  '/api/cloud-connections': (said) => ({ ...said, connections: [], engines: [], commands: [] }),
  [CHATS]: chatsOf,
  '/api/cloud-send': (said) => ({ ...said, items: carriedItems(said) }),
  '/api/cloud-send/manifest': (said, bot) => ({
    ...chatsOf(said, bot),
    items: carriedItems(said),
    ...{ learned: [], forgotten: [], teams: [], connections: [] },
    automations: list(said.automations).filter((one) => isCarriedAutomation(Object(one).key)),
  }),
}

/**
 * The place that a bot leaves, as a send may read it: with nothing of the person's but the bot, and without what `others`
 * have where it goes.
 */
export const botOnlySource =
  (
    ask: AskSource,
    {
      bot,
      others,
      comesHere,
    }: { readonly bot: string; readonly others: ReadonlySet<unknown>; readonly comesHere: boolean },
  ): AskSource =>
  async (route, options) => {
    if (options.method !== 'GET') throw notTheBot('A move changes nothing where the bot comes from.')
    const { path, query } = parts(route)
    const unasked = UNASKED.find((one) => one.path === path && !(one.but && query.has(one.but)))
    if (unasked) return Response.json(unasked.answer)
    const answer = await ask(route, options)
    const narrow = NARROWED[path]
    if (!answer.ok || !narrow) return answer
    const said = (await jsonOf(answer, BOT_MOST_BYTES)) ?? null
    if (!isRecord(said)) return Response.json(said)
    const items = list(said.items).filter((item) => !others.has(Object(item).key))
    const ofBot = narrow({ ...said, ...(said.items !== undefined && { items }) }, bot)
    return Response.json(comesHere ? withoutRights(ofBot, RIGHTS) : ofBot)
  }

interface Write {
  readonly bot: string
  readonly body: unknown
  readonly query: URLSearchParams
}
const isEmpty = (value: unknown) => value === undefined || (Array.isArray(value) && value.length === 0)

/** All that a move may write where the bot goes. An upload has no body, so it passes where nothing is asked of one. */
const WRITES: readonly { readonly at: string; readonly only?: (write: Write) => boolean }[] = [
  { at: 'POST /api/bots', only: ({ bot, body }) => Object(body).id === bot },
  { at: 'PATCH /api/bots/:bot' },
  { at: 'POST /api/bots/:bot/skill-template' },
  { at: 'PATCH /api/bots/:bot/skills/:skill' },
  { at: 'DELETE /api/bots/:bot/skills/:skill' },
  { at: 'POST /api/attachments' },
  {
    at: 'PUT /api/cloud-send/kind',
    only({ bot, body }) {
      const { key, record } = Object(body)
      const owner = Object(record).botId ?? bot
      return key === `bot:${bot}` || (owner === bot && /^(routine|webhook|imported-skill|library-skill):/.test(key))
    },
  },
  {
    at: 'POST /api/cloud-send/memory',
    only({ bot, body }) {
      if (!isRecord(body)) return false
      const { learned, removed } = Object(body.about)
      return body.bot === undefined ? [learned, removed, body.teams].every(isEmpty) : body.bot === bot
    },
  },
  {
    at: 'POST /api/cloud-send/files',
    only({ bot, query }) {
      const [path = '', ...more] = query.getAll('path')
      const isPlain = path.split('/').every((part) => part !== '' && part !== '.')
      return more.length === 0 && isPlain && fileBot(path) === bot
    },
  },
  ...['', '/attachments', '/owner', '/settings', '/verify', '/attachment/:name'].map((more) => ({
    at: `POST /api/cloud-send/chats${more}`,
  })),
]
const NAMED: Readonly<Record<string, string>> = {
  ':skill': '[a-z0-9-]{1,64}',
  ':name': '[A-Za-z0-9-]{1,80}\\.[A-Za-z0-9]{1,10}',
}

/** The place where a bot arrives, as a send may write there: the bot and nothing else, and hidden until it has come. */
export function botOnlySession(
  { call, upload }: OwnerSession,
  {
    bot,
    from,
    origin,
    others,
    comesHere,
    log,
  }: {
    readonly bot: string
    readonly from: OtherEnd
    readonly origin: string
    /** Filled with what other bots have there: whoever sends one that is called the same doesn't change theirs. */
    readonly others: Set<string>
    /** This computer keeps its skills for all bots, too, and what the bot may do here. */
    readonly comesHere: boolean
    readonly log: Log
  },
): OwnerSession {
  const rows = WRITES.map(({ at, only }) => ({ at: patternOf(at, bot), only }))
  const hasRoomFor = createRoomLook(bot, call)

  function check(method: string, route: string, body?: unknown) {
    if (method === 'GET') return
    const { path, query } = parts(route)
    const asked = `${method} ${path}`
    const isAnothers = asked === 'PUT /api/cloud-send/kind' && others.has(Object(body).key)
    if (!isAnothers && rows.some(({ at, only }) => at.test(asked) && (only?.({ bot, body, query }) ?? true))) return
    log(`place move: not sent, only the bot moves (${asked})`)
    throw notTheBot('Only the bot moves: this was not sent.', { final: true })
  }

  return {
    origin,
    async call(method, route, body, options) {
      check(method, route, body)
      if (method === 'POST' && route === CHATS && !(await hasRoomFor(CHATS_BYTES))) return NO_ROOM
      const isNew = method === 'POST' && route === '/api/bots'
      const given = comesHere && method !== 'GET' ? withoutRights(body, RIGHTS) : body
      const answer = await call(method, route, isNew ? { ...Object(given), arriving: { team: from } } : given, options)
      if (method === 'GET' && parts(route).path === CHATS && isRecord(answer.body))
        return { ...answer, body: chatsOf(answer.body, bot) }
      if (method === 'GET' && parts(route).path === '/api/cloud-send')
        for (const [key, item] of readSummary(answer.body)?.items ?? [])
          if (item.bot === undefined ? comesHere && FOR_ALL.has(item.kind) : item.bot !== bot) others.add(key)
      return answer
    },
    async upload(route, bytes, type) {
      check('POST', route)
      return (await hasRoomFor(bytes.length)) ? upload(route, bytes, type) : NO_ROOM
    },
    // Nothing gets past the list.
    fetch: () => Promise.reject(notTheBot('Only the bot moves: this was not sent.', { final: true })),
    async close() {},
  }
}

const RIGHTS = [...ACCESS, ...MOVE_BOT_PARTS.chief]

const patternOf = (at: string, bot: string) =>
  new RegExp(`^${at.replaceAll(/:\w+/g, (name) => (name === ':bot' ? bot : (NAMED[name] ?? name)))}$`)

function parts(route: string) {
  const [path = '', ...query] = route.split('?')
  return { path, query: new URLSearchParams(query.join('?')) }
}
