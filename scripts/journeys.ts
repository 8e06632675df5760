import { spawn } from 'node:child_process'
import { hash } from 'node:crypto'
import { existsSync, mkdtempSync, readFileSync, rmSync, statfsSync } from 'node:fs'
import { enableCompileCache } from 'node:module'
import { availableParallelism, tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { parseArgs } from 'node:util'
import { readStory, type Story, written } from '../test/journeys/story.ts'

/**
 * Lives one person's life with the app after another, on all cores, until it is stopped or its time is over, and shows
 * each promise that broke on the way, with the shortest story that breaks it.
 *
 * --seconds 60 --cores 4   for how long, and on how many cores
 * --from 1234              the first life; each one is the same whenever it is lived
 * --life 1234              lives a single one, and tells its story
 * --story FILE             lives the story in this file; several may be given
 */
const { values } = parseArgs({
  options: {
    seconds: { type: 'string' },
    cores: { type: 'string' },
    from: { type: 'string' },
    life: { type: 'string' },
    story: { type: 'string', multiple: true },
    // For the processes that this one starts.
    lives: { type: 'string' },
    shorten: { type: 'string' },
  },
})
/** How long the shortest story may be looked for. */
const SHORTEN_S = 30

interface Result {
  readonly seed: number
  readonly mark: string
  readonly promise?: string
  readonly error?: string
  readonly story?: Story
}

// The processes of one run load the same code. In the common temporary folder, other users could exchange it.
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, '../node_modules/.cache')
enableCompileCache(process.env.NODE_COMPILE_CACHE)
// Nobody must find these files again. Some containers have next to no room there.
if (roomAt('/dev/shm') > 2 ** 30) process.env.TMPDIR ??= '/dev/shm'

try {
  if (values.lives) await liveHere(Number(values.from), Number(values.lives), Number(values.shorten ?? 0))
  else if (values.life) await tell([Number(values.life)])
  else if (values.story) await tell(values.story.map((file) => readStory(readFileSync(file, 'utf8'))))
  else await liveOnAllCores()
} catch (error) {
  // Lives listen for whatever fails unheard, and would hear this too.
  console.error(error)
  process.exit(2)
}

function roomAt(folder: string) {
  if (!existsSync(folder)) return 0
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize
}

/** By chance that is made up, the programs of every process give the files there the same names. */
function useOwnFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'lives-'))
  process.env.TMPDIR = folder
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 9 })
}

async function loadJourneys() {
  await import('../test/journeys/made-up-copies.ts')
  return import('../test/journeys/journey.ts')
}

/** The same for each telling of the same life. */
function markOf({ told }: { told(): string }) {
  return hash('sha256', told()).slice(0, 8)
}

async function tell(lives: readonly (number | Story)[]): Promise<never> {
  const tidyUp = useOwnFolder()
  const { live, shorten } = await loadJourneys()
  for (const life of lives) {
    let mark = ''
    const broken = await live(life, console.log, (ended) => {
      mark = markOf(ended)
    })
    console.log(broken ? `${broken.promise}\n${broken.error}` : `Every promise held. The life's mark is ${mark}.\n`)
    if (!broken) continue
    let { story } = broken
    await shorten(broken, SHORTEN_S, (shorter) => {
      story = shorter
    })
    console.log(`\nThe shortest story that breaks it:\n${written(story)}`)
    process.exitCode = 1
    break
  }
  tidyUp()
  process.exit()
}

async function liveHere(from: number, count: number, shortenFor: number): Promise<never> {
  useOwnFolder()
  const { live, shorten } = await loadJourneys()
  for (let seed = from; seed < from + count; seed += 1) {
    let mark = ''
    const broken = await live(seed, undefined, (ended) => {
      mark = markOf(ended)
    })
    const show = (result: Partial<Result>) => console.log(JSON.stringify({ seed, mark, ...result } satisfies Result))
    show({ ...broken })
    if (broken) await shorten(broken, shortenFor, (story) => show({ ...broken, story }))
  }
  process.exit(0)
}

async function liveOnAllCores() {
  /** A process needs some thirty lives until it is quick. */
  const LIVES_EACH = 250
  const until = Date.now() + Number(values.seconds ?? Number.POSITIVE_INFINITY) * 1_000
  const shown = new Set<string>()
  // Lives that are cut off leave theirs behind.
  const tidyUp = useOwnFolder()
  let next = Number(values.from ?? Date.now() % 2 ** 31)
  let [lives, broken] = [0, 0]
  console.log(`The first life is ${next}.`)
  process.on('SIGINT', finish)
  await Promise.all(Array.from({ length: Number(values.cores ?? availableParallelism()) }, work))
  finish()

  async function work() {
    while (Date.now() < until) {
      const from = next
      next += LIVES_EACH
      let told = 0
      for await (const result of liveApart(from, LIVES_EACH)) {
        told += 1
        lives += 1
        if (!result.promise) continue
        broken += 1
        await show(result)
      }
      if (told < LIVES_EACH && Date.now() < until) throw new Error(`life ${from + told} ended before it could be told`)
    }
  }

  /** Of all lives that break the same promise, the first is shortened. */
  async function show({ seed, promise = '', error, story }: Result) {
    const isNew = !shown.has(promise)
    shown.add(promise)
    console.log(`\nLife ${seed}: ${promise}\n${error}\n${!isNew && story ? written(story) : ''}`)
    if (!isNew) return
    let shortest = story
    for await (const shorter of liveApart(seed, 1, SHORTEN_S)) shortest = shorter.story ?? shortest
    if (shortest) console.log(`\nLife ${seed}, shortened:\n${written(shortest)}`)
  }

  async function* liveApart(from: number, count: number, shorten = 0): AsyncGenerator<Result> {
    const args = ['--from', from, '--lives', count, '--shorten', shorten].map(String)
    const child = spawn(process.execPath, [import.meta.filename, ...args], { stdio: ['ignore', 'pipe', 'ignore'] })
    // Lives hear no other signal, and would go on alone.
    const end = () => child.kill('SIGKILL')
    process.once('exit', end)
    // However busy the computer is, one life is lived to its end.
    const timeUp = setInterval(() => lives > 0 && Date.now() > until && end(), 100)
    for await (const line of createInterface(child.stdout)) if (line.startsWith('{"seed"')) yield JSON.parse(line)
    clearInterval(timeUp)
    process.off('exit', end)
  }

  function finish(): never {
    tidyUp()
    console.log(`${lives} lives, ${broken} broken promises`)
    process.exit(broken ? 1 : 0)
  }
}
