import assert from 'node:assert/strict'

/** What goes wrong at a program's nth effect: it is killed right before or after, or lives and never hears the answer. */
export interface Cut {
  readonly at: number
  readonly how: 'killed before' | 'killed after' | 'unanswered'
}
const WAYS = ['killed before', 'killed after', 'unanswered'] as const

/**
 * Stands between a program and everything that outlives it, files and servers, and ends it at one of its effects there.
 * From then on nothing that it does has any effect, and nothing that it waits for comes.
 */
export function createBlade(cut?: Cut) {
  const fell = Promise.withResolvers<void>()
  const effects: string[] = []
  let dead = false
  const never = () => new Promise<never>(() => {})
  const isCut = (at: number, how: Cut['how']) => cut?.at === at && cut.how === how
  const kills = (at: number, how: Cut['how']) => {
    if (!isCut(at, how)) return false
    dead = true
    fell.resolve()
    return true
  }

  return {
    effects,
    /** When the program is dead. */
    fell: fell.promise,
    /** A request by its method and route. One that only reads is no effect: to be killed there is to be killed after the last one. */
    async request<Answer>(name: string, ask: () => Promise<Answer>): Promise<Answer> {
      if (dead) return never()
      const at = name.startsWith('GET ') ? -1 : effects.push(name) - 1
      if (kills(at, 'killed before')) return never()
      const answer = await ask()
      if (isCut(at, 'unanswered')) throw new TypeError('fetch failed')
      return kills(at, 'killed after') || dead ? never() : answer
    },
    /** A change of a file, which nobody waits for. */
    write(name: string, write: () => void) {
      const at = dead ? -1 : effects.push(name) - 1
      if (dead || kills(at, 'killed before')) throw new Error('killed')
      write()
      kills(at, 'killed after')
    },
  }
}
export type Blade = ReturnType<typeof createBlade>

/** Something that moves, from its beginning. Each is opened on files of its own, all with the same content. */
export interface Journey {
  /** Makes the program anew from its files and lets it run once. */
  run(blade: Blade): Promise<unknown>
  /** What happens before it runs again. */
  change(): Promise<unknown>
  /** Everything at both ends that must not depend on how it came there. */
  ends(): unknown
  close(): Promise<unknown>
}

/**
 * Cuts a program off at each of its effects, in each way, starts it again, and compares what came of it with a journey
 * that nobody disturbed. `CUTS=all` tries every cut; otherwise some of them, spread evenly.
 */
export async function surviveCuts(open: () => Promise<Journey>, { some = 8 }: { readonly some?: number } = {}) {
  const calm = createBlade()
  const expected = await travel(open, calm)
  const cuts = calm.effects.flatMap((name, at) =>
    WAYS.filter((how) => how !== 'unanswered' || isRequest(name)).map((how) => ({ name, at, how })),
  )
  const step = process.env.CUTS === 'all' ? 1 : Math.max(1, cuts.length / some)
  for (let number = 0; number < cuts.length; number += step) {
    const { name, ...cut } = cuts[Math.floor(number)] as (typeof cuts)[number]
    const found = await travel(open, createBlade(cut))
    assert.deepEqual(found, expected, `${cut.how}, effect ${cut.at}: ${name}`)
  }
  return { cuts: cuts.length }
}
const isRequest = (name: string) => /^[A-Z]+ /.test(name)

async function travel(open: () => Promise<Journey>, blade: Blade) {
  const journey = await open()
  try {
    // An answer that never came may have ended it.
    await Promise.race([journey.run(blade).catch(() => {}), blade.fell])
    await journey.change()
    await journey.run(createBlade())
    return journey.ends()
  } finally {
    await journey.close()
  }
}
