import type { Clock } from '../clock.ts'
import type { Random } from '../random.ts'

/** A question for what is asked here is held open for so long. The desktop gives up a little later. */
const HELD_MS = 25_000
/** A computer that hasn't asked for that long is off, and nobody could turn anything on there. */
const AWAY_MS = 60_000

/** How the person's computer is, by its own word. */
interface Report {
  readonly paused: boolean
  readonly terminal: boolean
  readonly screen: { readonly ready: boolean; readonly reason: string | null }
}
export type Need = 'folders' | 'terminal' | 'screen'
interface Ask {
  readonly id: string
  readonly thread: string
  readonly need: Need
  readonly bot: string
  readonly why: string
  readonly state: 'asking' | 'turning-on' | 'failed'
  /** How often the person tapped on its card. */
  readonly turnOn: number
}
interface Answer {
  readonly id: string
  readonly outcome: 'turning-on' | 'declined' | 'failed'
}
/** Whoever said no may still change their mind. */
const STATES = { 'turning-on': 'turning-on', declined: 'asking', failed: 'failed' } as const

/** What bots need of the person's computer, and can't have until the person turns it on: there, or on a card in the chat. */
export function createComputerAsks({
  clock,
  random,
  changed,
}: {
  clock: Clock
  random: Random
  changed(thread: string): void
}) {
  const asks = new Map<string, Ask>()
  const goesOn = new Map<string, () => void>()
  const held = new Set<() => void>()
  let version = 0
  let report: (Report & { readonly at: number }) | undefined

  function moveOn({ thread }: Ask) {
    version += 1
    for (const answer of held) answer()
    changed(thread)
  }
  function change(id: string, to: Partial<Ask>) {
    const ask = asks.get(id)
    if (!ask) return false
    asks.set(id, { ...ask, ...to })
    moveOn(ask)
    return true
  }
  const isThere = () => report !== undefined && clock.now() - report.at < AWAY_MS
  /** What keeps the computer from it, as far as the person can mend that. */
  function reasonAgainst(need: Need) {
    if (!report || !isThere()) return undefined
    if (report.paused) return 'paused'
    if (need === 'screen') return report.screen.ready ? undefined : (report.screen.reason ?? 'not-running')
    return need === 'terminal' && !report.terminal ? 'terminal-off' : undefined
  }
  /** Once it is turned on, it takes a moment until the computer is lent. */
  const all = () => [...asks.values()].map((ask) => ({ ...ask, reason: reasonAgainst(ask.need) ?? 'starting' }))

  return {
    /** A bot tries something. Answers whether the person has to turn on what that takes: then it goes on afterwards. */
    trying({ need, goOn, ...about }: Pick<Ask, 'thread' | 'need' | 'bot' | 'why'> & { goOn(): void }): boolean {
      if (!reasonAgainst(need)) return false
      const ask: Ask = { ...about, id: random.id(), need, state: 'asking', turnOn: 0 }
      asks.set(ask.id, ask)
      goesOn.set(ask.id, goOn)
      moveOn(ask)
      return true
    },
    /** A computer is lent to this place as it is now. */
    lent() {
      for (const ask of [...asks.values()]) {
        if (reasonAgainst(ask.need)) continue
        asks.delete(ask.id)
        moveOn(ask)
        goesOn.get(ask.id)?.()
        goesOn.delete(ask.id)
      }
    },
    /** The newest of a conversation. */
    in: (thread: string) => all().findLast((ask) => ask.thread === thread),
    isThere,
    /** The person taps on its card. */
    turnOn: (id: string) => change(id, { state: 'turning-on', turnOn: (asks.get(id)?.turnOn ?? 0) + 1 }),
    /** The computer says how it is, and hears what is asked: at once if it doesn't know that yet. */
    async hear(said: Report, { heard, answers }: { heard: number; answers: readonly Answer[] }, gone: AbortSignal) {
      const before = new Map(all().map(({ id, reason }) => [id, reason]))
      report = { ...said, at: clock.now() }
      // Their cards say why. No other computer is woken for that: two that differ would wake each other without end.
      for (const { id, thread, reason } of all()) if (reason !== before.get(id)) changed(thread)
      for (const { id, outcome } of answers) change(id, { state: STATES[outcome] })
      if (heard === version) {
        await new Promise<void>((done) => {
          const callOff = clock.after(HELD_MS, answer)
          held.add(answer)
          gone.addEventListener('abort', answer, { once: true })
          function answer() {
            callOff()
            held.delete(answer)
            done()
          }
        })
      }
      return { version, asks: all().map(({ thread, ...ask }) => ask) }
    },
  }
}
export type ComputerAsks = ReturnType<typeof createComputerAsks>
