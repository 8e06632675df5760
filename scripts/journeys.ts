import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { createInterface } from 'node:readline'
import { parseArgs } from 'node:util'

/**
 * Lives one person's life with the app after another, on all cores, until it is stopped or its time is over, and shows
 * each promise that broke on the way. `--life` lives a single one and tells its story.
 */
const { values } = parseArgs({
  options: {
    seconds: { type: 'string' },
    cores: { type: 'string' },
    from: { type: 'string' },
    life: { type: 'string' },
    lives: { type: 'string' },
  },
})
if (values.lives) await liveHere(Number(values.from), Number(values.lives))
else if (values.life) await liveHere(Number(values.life), 1, console.log)
else await liveOnAllCores()

async function liveHere(from: number, count: number, tell?: (line: string) => void): Promise<never> {
  const { live, unheard } = await import('../test/journeys/journey.ts')
  const surprises = unheard()
  for (let seed = from; seed < from + count; seed += 1) {
    const broken = (await live(seed, tell)) ?? surprises()
    if (!tell) console.log(JSON.stringify({ seed, ...broken }))
    else console.log(broken ? `${broken.promise}\n${broken.error}` : 'Every promise held.')
  }
  process.exit(0)
}

async function liveOnAllCores() {
  const LIVES_EACH = 10
  const end = Date.now() + Number(values.seconds ?? Number.POSITIVE_INFINITY) * 1_000
  let next = Number(values.from ?? Date.now() % 2 ** 31)
  let [lives, broken] = [0, 0]
  console.log(`The first life is ${next}.`)
  process.on('SIGINT', finish)
  await Promise.all(Array.from({ length: Number(values.cores ?? availableParallelism()) }, work))
  finish()

  async function work() {
    while (Date.now() < end) {
      const args = [import.meta.filename, '--from', String(next), '--lives', String(LIVES_EACH)]
      next += LIVES_EACH
      // Nobody must find these files again.
      const TMPDIR = existsSync('/dev/shm') ? '/dev/shm' : process.env.TMPDIR
      const child = spawn(process.execPath, args, {
        env: { ...process.env, TMPDIR },
        stdio: ['ignore', 'pipe', 'ignore'],
      })
      const timeUp = setTimeout(() => child.kill('SIGKILL'), Math.min(end - Date.now(), 2 ** 31 - 1))
      for await (const line of createInterface(child.stdout)) {
        if (!line.startsWith('{"seed"')) continue
        const { seed, promise, error, story } = JSON.parse(line)
        lives += 1
        if (!promise) continue
        broken += 1
        console.log(`\nLife ${seed}: ${promise}\n${error}\n  ${story.join('\n  ')}`)
      }
      clearTimeout(timeUp)
    }
  }

  function finish(): never {
    console.log(`${lives} lives, ${broken} broken promises`)
    process.exit(broken ? 1 : 0)
  }
}
