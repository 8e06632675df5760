import './stage.ts'
import { createChance } from './chance.ts'
import { IsOff } from './computer.ts'
import { HAPPENINGS } from './happenings.ts'
import { type Life, openLife } from './life.ts'
import { Killed } from './programs.ts'
import { ALWAYS, settlesByItself } from './promises.ts'

export interface Broken {
  readonly promise: string
  readonly error: string
  /** What had happened until then. */
  readonly story: readonly string[]
}

/** Lives a life from its seed, and says which promise broke first. */
export async function live(
  seed: number,
  tell: (line: string) => void = () => {},
  look: (life: Life) => void = () => {},
): Promise<Broken | undefined> {
  const life = await openLife(seed)
  const chance = createChance(seed)
  const story: string[] = []
  const broken = async (promise: string, holds: () => unknown): Promise<Broken | undefined> => {
    try {
      await holds()
    } catch (error) {
      if (!(error instanceof IsOff)) return { promise, error: String(Object(error).stack ?? error), story }
    }
    return undefined
  }

  try {
    for (let left = chance.between(5, 40); left > 0; left -= 1) {
      const { name, run } = chance.weighed(HAPPENINGS.filter(({ can }) => can?.(life) ?? true))
      // Its details are its own: what happened before doesn't change them.
      const own = createChance(chance.upTo(2 ** 32))
      story.push(name)
      tell(`${new Date().toISOString()}  ${name}`)
      const failed = await broken(name, () => run(life, own))
      if (failed) return failed
      for (const { name, holds } of ALWAYS) {
        const found = await broken(name, () => holds(life))
        if (found) return found
      }
    }
    return await broken('everything settles by itself', () => settlesByItself(life))
  } finally {
    look(life)
    await life.end()
  }
}

/** Collects what fails in this process with nobody to hear it. Each look at it takes it away. */
export function unheard() {
  let surprises: string[] = []
  for (const event of ['unhandledRejection', 'uncaughtException'])
    process.on(event, (error: unknown) => {
      if (!(error instanceof Killed)) surprises.push(String(Object(error).stack ?? error))
    })
  return (): Broken | undefined => {
    const [error] = surprises
    surprises = []
    return error === undefined ? undefined : { promise: 'nothing fails unheard', error, story: [] }
  }
}
