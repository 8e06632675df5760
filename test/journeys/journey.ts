import './stage.ts'
import { createChance } from './chance.ts'
import { IsOff } from './computer.ts'
import { HAPPENINGS } from './happenings.ts'
import { type Life, openLife } from './life.ts'
import { drawFrom } from './made-up-chance.ts'
import { Killed } from './programs.ts'
import { ALWAYS, settlesByItself } from './promises.ts'
import type { Step, Story } from './story.ts'

interface Broken {
  readonly promise: string
  readonly error: string
  /** What had happened until then. */
  readonly story: Story
}

/** What failed in this process with nobody to hear it. */
const surprises: unknown[] = []
for (const event of ['unhandledRejection', 'uncaughtException'])
  process.on(event, (error: unknown) => {
    if (!(error instanceof Killed)) surprises.push(error)
  })
const UNHEARD = {
  name: 'nothing fails unheard',
  holds() {
    if (surprises.length > 0) throw surprises[0]
  },
}

/** Lives a life, and says which promise broke first. A seed makes up what happens in it; a story says it. */
export async function live(
  told: number | Story,
  tell: (line: string) => void = () => {},
  /** Sees how it ended, before everything of it is gone. */
  look: (life: Life) => void = () => {},
): Promise<Broken | undefined> {
  const { seed, steps = undefined } = typeof told === 'number' ? { seed: told } : told
  const life = await openLife(seed)
  const lived: Step[] = []
  surprises.length = 0
  const broken = async (promise: string, holds: () => unknown): Promise<Broken | undefined> => {
    try {
      await holds()
    } catch (error) {
      if (!(error instanceof IsOff)) return { promise, error: textOf(error), story: { seed, steps: lived } }
    }
    return undefined
  }

  try {
    return await untilBroken()
  } finally {
    look(life)
    await life.end()
  }

  async function untilBroken(): Promise<Broken | undefined> {
    for (const step of steps ?? madeUp(seed, life)) {
      const happening = HAPPENINGS.find(({ name }) => name === step.name)
      if (!happening) throw new Error(`“${step.name}” is nothing that can happen`)
      // Without what led to it, it may no longer be possible.
      if (happening.can?.(life) === false) continue
      lived.push(step)
      tell(`${new Date().toISOString()}  ${step.name}`)
      // Its details are its own: what happened before doesn't change them.
      drawFrom(seed, step.seed)
      const failed = await broken(step.name, () => happening.run(life, createChance(step.seed)))
      if (failed) return failed
      for (const { name, holds } of [...ALWAYS, UNHEARD]) {
        const found = await broken(name, () => holds(life))
        if (found) return found
      }
    }
    const unsettled = await broken('everything settles by itself', () => settlesByItself(life))
    return unsettled ?? broken(UNHEARD.name, UNHEARD.holds)
  }
}

/** What happens next depends on how things stand by then. */
function* madeUp(seed: number, life: Life): Generator<Step> {
  const chance = createChance(seed)
  const step = (name: string): Step => ({ name, seed: chance.upTo(2 ** 32) })
  // Whoever has a bot and another home for it has more to lose.
  const begins = chance.upTo(6)
  const home = begins > 1 ? ['signs in'] : ['adds the server Garage', 'makes Garage the home of all bots']
  if (begins > 0) yield* ['opens the app', 'makes a bot', ...home, 'writes to a bot'].map(step)
  for (let left = chance.between(5, 40); left > 0; left -= 1) {
    yield step(chance.weighed(HAPPENINGS.filter(({ can }) => can?.(life) ?? true)).name)
  }
}

/**
 * Looks for the shortest story that still breaks the same promise, for so many seconds, and tells each one that is
 * shorter than those before it.
 */
export async function shorten({ promise, story }: Broken, seconds: number, found: (story: Story) => void) {
  const end = process.uptime() + seconds
  let { steps } = story
  for (let size = Math.ceil(steps.length / 2); size > 0; size = size > 1 ? Math.ceil(size / 2) : 0) {
    for (let at = 0; at < steps.length && process.uptime() < end; ) {
      const broken = await live({ ...story, steps: steps.toSpliced(at, size) })
      if (broken?.promise === promise) {
        steps = broken.story.steps
        found(broken.story)
      } else at += size
    }
  }
}

const textOf = (error: unknown) => String(Object(error).stack ?? error)
