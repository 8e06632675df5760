import type { Automations } from '../workspace/automations.ts'
import type { Bot } from '../workspace/bots.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { Turns } from './turns.ts'

/** The other end of a bot's way, as this place names it. */
export interface OtherEnd {
  readonly id: string
  readonly name: string
}

/** What keeps a bot from working here: it is on its way, or what is left of it is a line that leads to where it lives. */
export interface MovedTo {
  readonly state: 'moving' | 'moved'
  readonly team: OtherEnd
  /** The automations that were on. */
  readonly held: readonly string[]
  /** It comes here, and begins once it has come whole. */
  readonly back?: true
  /** It comes back onto this line of its own, which stays if it never arrives. */
  readonly line?: MovedTo
}

/** A bot that is announced: it is made as it is known here. */
interface Expected {
  readonly id: string
  readonly name: string
  readonly threadId?: string | undefined
  readonly from: string
}

type Held = { readonly movedTo: MovedTo } | { readonly busy: string } | { readonly elsewhere: MovedTo }

/** Bots that leave for another place or come from one. Meanwhile they start nothing here and run nothing by themselves. */
export function createTravellers({
  workspace: { bots, chats, store },
  turns,
  automations,
}: {
  workspace: Workspace
  turns: Turns
  automations: Automations
}) {
  const expected = store.records<Expected>('expected-bot')
  const movedTo = (id = '') => bots.get(id)?.movedTo as MovedTo | undefined
  const isAnswering = ({ id }: Bot) => chats.all().some((chat) => chat.bot === id && turns.isBusy(chat.id))

  /** It is here as it was before it left. */
  const free = (id: string, { held }: MovedTo) =>
    store.atOnce(() => {
      bots.change(id, { movedTo: null })
      for (const key of held) automations.turn(key, true)
    })

  return {
    movedTo,
    /** Holds a bot, or leaves its line. Asked twice, it is the same. */
    hold(bot: Bot, { state, team }: Pick<MovedTo, 'state' | 'team'>): Held {
      const known = movedTo(bot.id)
      if (known && (known.team.id !== team.id || (known.state === 'moved' && state === 'moving')))
        return { elsewhere: known }
      if (known?.state === state) return { movedTo: known }
      if (!known && isAnswering(bot)) return { busy: bot.name }
      return store.atOnce(() => {
        const held = known?.held ?? automations.turnOff(bot.id)
        const next: MovedTo = { state, team, held }
        bots.change(bot.id, { movedTo: next })
        return { movedTo: next }
      })
    },
    /** It goes on here as it was. False once it lives elsewhere. */
    letGo(id: string): boolean {
      const known = movedTo(id)
      if (known?.state === 'moved' || (known?.back && !known.line)) return false
      if (known?.line) bots.change(id, { movedTo: known.line })
      else if (known) free(id, known)
      return true
    },
    /** The place where it lives is gone: it is here again as it went. False for one that went elsewhere. */
    takeBack(id: string, from: OtherEnd): boolean {
      const known = movedTo(id)
      if (known && known.team.id !== from.id) return false
      if (known) free(id, known)
      return true
    },
    /** A bot whose line leads there is coming back onto it. Nothing for one that lives here or elsewhere. */
    expectBack(id: string, from: OtherEnd): MovedTo | undefined {
      const known = movedTo(id)
      if (!known || known.team.id !== from.id || (known.state === 'moving' && !known.line)) return undefined
      const next: MovedTo = known.line ? known : { state: 'moving', team: from, held: [], back: true, line: known }
      if (next !== known) bots.change(id, { movedTo: next })
      return next
    },
    /** An automation of a bot that is still on its way here goes on with it. False for one of any other bot. */
    turnOnLater(id: string, key: string): boolean {
      const known = movedTo(id)
      if (!known?.line) return false
      bots.change(id, { movedTo: { ...known, held: [...new Set([...known.held, key])] } })
      return true
    },
    /** A bot is on its way here. Asked twice, it keeps its first name. */
    expect: ({ id, name, threadId }: Omit<Expected, 'from'>, from: string): Expected =>
      expected.get(id) ?? expected.put({ id, name, threadId, from }),
    /** What a bot is made with that somebody announced. */
    madeWith(id = ''): Partial<Bot> {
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
  }
}
export type Travellers = ReturnType<typeof createTravellers>
