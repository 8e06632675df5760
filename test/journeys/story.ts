/** One thing that happens, and the seed of its details. */
export interface Step {
  readonly name: string
  readonly seed: number
}

/** What happens in a life, and the seed of everything that is left to chance. */
export interface Story {
  readonly seed: number
  readonly steps: readonly Step[]
}

/** A story as a text that people can read, keep and live again: one line for each step, its seed at the end. */
export const written = ({ seed, steps }: Story) =>
  [{ name: 'life', seed }, ...steps].map((line) => `${line.name} ${line.seed}\n`).join('')

export function readStory(text: string): Story {
  const [life, ...steps] = text
    .split('\n')
    .filter((line) => line.trim())
    .map((line) => {
      const [, name, seed] = /^\s*(.+) (\d+)\s*$/.exec(line) ?? []
      if (!name) throw new Error(`“${line}” has no seed at its end`)
      return { name, seed: Number(seed) }
    })
  if (life?.name !== 'life') throw new Error('a story begins with “life” and its seed')
  return { seed: life.seed, steps }
}
