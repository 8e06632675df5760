import type { Clock } from '../clock.ts'
import type { Automations } from '../workspace/automations.ts'
import type { Bot } from '../workspace/bots.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { Turns } from './turns.ts'

/** The other end of a bot's way, as this place names it. */
interface OtherEnd {
  readonly id: string
  readonly name: string
}

/** What keeps a bot from working here: it is on its way, or what is left of it is a line that leads to where it lives. */
interface MovedTo {
  readonly state: 'moving' | 'moved'
  readonly team: OtherEnd
  /** The address of the Cloud that a line leads to. */
  readonly cloud?: string | undefined
  /** The automations that were on. */
  readonly held: readonly string[]
  /** It comes here, and begins once it has come whole. */
  readonly back?: true
  /** It comes back onto this line of its own, which stays if it never arrives. */
  readonly line?: MovedTo
  /** A hold that ends by itself unless somebody asks for it again: since when, and until when. */
  readonly at?: number
  readonly until?: number
}

/** A bot that is announced: it is made as it is known here. */
interface Expected {
  readonly id: string
  readonly name: string
  readonly threadId?: string | undefined
  readonly from: string
}

type Held =
  { readonly movedTo: MovedTo } | { readonly busy: string } | { readonly elsewhere: MovedTo } | { readonly held: false }

const HOLD_MS = 30 * 60_000

/** Bots that leave for another place or come from one. Meanwhile they start nothing here and run nothing by themselves. */
export function createTravellers({
  workspace: { bots, chats, store, moved },
  turns,
  automations,
  clock,
}: {
  workspace: Workspace
  turns: Turns
  automations: Automations
  clock: Clock
}) {
  let callOff = () => {}
  const expected = store.records<Expected>('expected-bot')
  const movedTo = (id = '') => bots.get(id)?.movedTo as MovedTo | undefined
  function keep(id: string, next: MovedTo | null) {
    const bot = bots.change(id, { movedTo: next })
    if (bot) moved(bot)
  }
  const isAnswering = ({ id }: Bot) => chats.all().some((chat) => chat.bot === id && turns.isBusy(chat.id))

  /** It is here as it was before it left. */
  const free = (id: string, { held }: MovedTo) =>
    store.atOnce(() => {
      keep(id, null)
      for (const key of held) automations.turn(key, true)
    })

  const travellers = {
    movedTo,
    /** Holds a bot, or leaves its line. Asked twice, it is the same. */
    hold(
      bot: Bot,
      { state, team, cloud, lapse }: Pick<MovedTo, 'state' | 'team' | 'cloud'> & { lapse?: true | undefined },
    ): Held {
      const known = movedTo(bot.id)
      // It has worked here since.
      if (!known && state === 'moved') return { held: false }
      if (known && (known.team.id !== team.id || known.back || (known.state === 'moved' && state === 'moving')))
        return { elsewhere: known }
      if (known?.state === state && known.cloud === cloud && !lapse) return { movedTo: known }
      if (!known && isAnswering(bot)) return { busy: bot.name }
      return store.atOnce(() => {
        const held = known?.held ?? automations.turnOff(bot.id)
        const now = clock.now()
        const lapses = state === 'moving' && lapse && { at: known?.at ?? now, until: now + HOLD_MS }
        const next: MovedTo = { state, team, ...(cloud && { cloud }), held, ...lapses }
        keep(bot.id, next)
        watch()
        return { movedTo: next }
      })
    },
    /** It goes on here as it was. One that lives elsewhere, or never came whole, stays a line that leads there. */
    letGo(id: string) {
      const known = movedTo(id)
      if (known?.state !== 'moving') return
      if (!known.back) return free(id, known)
      const { team, line = { state: 'moved', team, held: [] } } = known
      keep(id, line)
    },
    /** The place where it lives is gone: it is here again as it went. False for one that went elsewhere. */
    takeBack(id: string, from: OtherEnd): boolean {
      const known = movedTo(id)
      if (known && known.team.id !== from.id) return false
      if (known) free(id, known.line ?? known)
      return true
    },
    /** A bot whose line leads there is coming back onto it. Nothing for one that lives here or elsewhere. */
    expectBack(id: string, from: OtherEnd): MovedTo | undefined {
      const known = movedTo(id)
      if (!known || known.team.id !== from.id || (known.state === 'moving' && !known.back)) return undefined
      const next: MovedTo = known.back ? known : { state: 'moving', team: from, held: [], back: true, line: known }
      if (next !== known) keep(id, next)
      return next
    },
    /** An automation of a bot that is still on its way here goes on with it. False for one of any other bot. */
    turnOnLater(id: string, key: string): boolean {
      const known = movedTo(id)
      if (!known?.line) return false
      keep(id, { ...known, held: [...new Set([...known.held, key])] })
      return true
    },
    /** A bot is on its way here. Asked twice, it keeps its first name. */
    expect: ({ id, name, threadId }: Omit<Expected, 'from'>, from: string): Expected =>
      expected.get(id) ?? expected.put({ id, name, threadId, from }),
    /** What a bot is made with that somebody announced, or brings from elsewhere. */
    madeWith(id = '', from?: OtherEnd): Partial<Bot> {
      if (from) return { movedTo: { state: 'moving', team: from, held: [], back: true } satisfies MovedTo }
      const about = expected.get(id)
      if (!about) return {}
      const movedTo: MovedTo = { state: 'moving', team: { id, name: about.from }, held: [], back: true }
      const threadId = about.threadId && !chats.get(about.threadId) ? about.threadId : undefined
      return { movedTo, ...(threadId && { threadId }) }
    },
    /** It has come whole and works here from now on, with these of its automations on. False for one that isn't here. */
    arrive(id: string, on: readonly string[]): boolean {
      if (!bots.get(id)) return false
      const known = movedTo(id)
      if (known?.back)
        store.atOnce(() => {
          expected.remove(id)
          free(id, { ...known, held: [...known.held, ...on] })
        })
      return true
    },
    /** From now on, holds end that nobody asks for any more. */
    watch,
    rest: () => callOff(),
  }
  return travellers

  function watch() {
    callOff()
    const ends = bots.all().flatMap(({ id }) => movedTo(id)?.until ?? [])
    if (ends.length) callOff = clock.after(Math.max(0, Math.min(...ends) - clock.now()), lapse)
  }

  function lapse() {
    for (const { id } of bots.all()) {
      const { until } = movedTo(id) ?? {}
      if (until !== undefined && until <= clock.now()) travellers.letGo(id)
    }
    watch()
  }
}
