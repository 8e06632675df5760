import * as v from 'valibot'
import type { Clock } from '../../ground/clock.ts'
import { cleaner, fittingItems, isRecord, lenient } from '../../ground/forms.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { LOOK_MS } from '../../places/places-together/who-answers.ts'

const ROUTE = '/api/bot-link'
const ANSWERS_MS = 15_000
const MAX_NAME = 120

/** As other places hear it. */
export const shortName = (name: string) => name.slice(0, MAX_NAME)

const text = v.pipe(v.string(), v.nonEmpty())
const yes = v.fallback(v.optional(v.boolean(), false), false)
/** Before everything when it never was. */
const time = v.fallback(v.optional(v.pipe(v.number(), v.finite()), Number.NEGATIVE_INFINITY), Number.NEGATIVE_INFINITY)

/** One to a server of the person's own. */
const serverLink = v.object({
  key: v.string(),
  role: v.literal('dialer'),
  kind: v.literal('server'),
  origin: v.fallback(v.string(), ''),
  environmentId: v.fallback(v.string(), ''),
  /** Missing where the server is reached at its own address. */
  via: lenient(v.literal('tunnel')),
  /** The tunnel is down, and nothing goes there. */
  held: yes,
  /** The server doesn't take the link's sign-in any more. */
  needsPairing: yes,
  /** Another place answers at its address. */
  changed: yes,
})
export type ServerLink = v.InferOutput<typeof serverLink>

const linkState = v.object({
  /** There is a link, to whatever place. */
  on: yes,
  /** All that follows is about the link to My Cloud, up to `ended`. */
  role: lenient(v.string()),
  origin: lenient(text),
  account: lenient(text),
  peer: lenient(v.object({ id: text })),
  needsPairing: yes,
  asleep: yes,
  /** When the server stopped asking there, since My Cloud sleeps. */
  parkedAt: time,
  /** When My Cloud itself said that it is going to sleep. */
  cloudAsleepAt: time,
  /** When it last answered work that a person waited for. */
  answeredAt: time,
  /** Clouds that haven't heard yet that their link is over. */
  ended: fittingItems(v.string()),
  links: fittingItems(serverLink),
})
export type LinkState = v.InferOutput<typeof linkState>

/** What this computer's server is told of its links. A server's `peer` is its key, My Cloud's is "cloud". */
type LinkChange =
  | { readonly on: true; readonly origin: string; readonly token: string; readonly [more: string]: unknown }
  | { readonly on: false; readonly peer?: string }
  | { readonly tunnel: 'up' | 'down'; readonly peer: string }
  | { readonly cloud: 'asleep' | 'awake'; readonly origin: string; readonly heardAt: number }

/** Ends those that lead to an address, and tells nobody there. */
export async function dropLinksTo(origin: string, { links, change }: Pick<ThisServer, 'links' | 'change'>) {
  for (const link of (await links()).links)
    if (link.origin === origin) await change({ on: false, peer: `s${link.key}` })
}

const description = cleaner(v.object({ environmentId: text, label: v.fallback(v.optional(v.string(), ''), '') }))
const refusal = cleaner(v.object({ error: text }))

/** This computer, as other places know it. */
export interface ThisComputer {
  readonly id: string
  readonly name: string
}
export type ThisServer = ReturnType<typeof openThisServer>

/**
 * This computer's server, for as long as it is the same one: another workspace brings another. After its end everything
 * fails that is still asked or waited for, so that nothing meant for one server reaches the next.
 */
export function openThisServer({ local, clock }: { local: Fetch; clock: Clock }) {
  let known: ThisComputer | undefined
  let isOver = false
  async function whileSame<Result>(work: () => Promise<Result>): Promise<Result> {
    const check = () => {
      if (isOver) throw new Error('another server runs on this computer now')
    }
    check()
    const result = await work()
    check()
    return result
  }

  async function askLinks(change?: LinkChange): Promise<LinkState> {
    const sending = change ? { method: 'PUT', json: change } : {}
    const answer = await whileSame(() => ask(ROUTE, { fetch: local, clock, wholeMs: ANSWERS_MS, ...sending }))
    if (answer.outcome === 'nothing') throw answer.error
    const json = answer.outcome === 'answer' ? answer.json : undefined
    if (!answer.ok) throw new Error(refusal(json)?.error ?? `This computer's server answered ${answer.status}`)
    return v.parse(linkState, isRecord(json) ? json : {})
  }

  async function askIdentity(): Promise<ThisComputer | undefined> {
    const answer = await whileSame(() => ask(DESCRIPTOR, { fetch: local, clock, wholeMs: LOOK_MS }))
    const said = answer.outcome === 'answer' ? description(answer.json) : undefined
    return said && { id: said.environmentId, name: shortName(said.label.trim()) || 'This computer' }
  }

  return {
    /** Fails when it doesn't answer, as the next one does. */
    links: () => askLinks(),
    change: askLinks,
    /** Nothing while it doesn't say. */
    async identity() {
      known ??= await askIdentity()
      return known
    },
    /** As far as somebody has asked. */
    known: () => known,
    end() {
      isOver = true
    },
    isOver: () => isOver,
  }
}
