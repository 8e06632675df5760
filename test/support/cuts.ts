import assert from 'node:assert/strict'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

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
    /** A request by its method and route. To be killed as it only reads is to be killed after the last effect. */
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

/** Something that moves, in a folder that holds all its files and those of the servers that it moves between. */
export interface Moving {
  /** Fills the folder. Each journey has a copy of it. */
  prepare(home: string): Promise<unknown>
  open(home: string): Promise<Journey>
}

interface Journey {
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
export async function surviveCuts({ prepare, open }: Moving, { some = 6 }: { readonly some?: number } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'cuts-'))
  try {
    await prepare(join(folder, 'first'))
    const calm = createBlade()
    const expected = await travel(calm)
    const cuts = calm.effects.flatMap((name, at) =>
      WAYS.filter((how) => how !== 'unanswered' || isRequest(name)).map((how) => ({ name, at, how })),
    )
    const step = process.env.CUTS === 'all' ? 1 : Math.max(1, cuts.length / some)
    for (let number = 0; number < cuts.length; number += step) {
      const { name, ...cut } = cuts[Math.floor(number)] as (typeof cuts)[number]
      assert.deepEqual(await travel(createBlade(cut)), expected, `${cut.how}, effect ${cut.at}: ${name}`)
    }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }

  async function travel(blade: Blade) {
    const home = join(folder, 'next')
    cpSync(join(folder, 'first'), home, { recursive: true })
    const journey = await open(home)
    try {
      // An answer that never came may have ended it.
      await Promise.race([journey.run(blade).catch(() => {}), blade.fell])
      await journey.change()
      await journey.run(createBlade())
      return await journey.ends()
    } finally {
      await journey.close()
      rmSync(home, { recursive: true, force: true })
    }
  }
}
const isRequest = (name: string) => /^[A-Z]+ /.test(name)
