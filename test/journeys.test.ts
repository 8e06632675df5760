import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { globSync } from 'node:fs'
import { join } from 'node:path'
import { suite, test } from 'node:test'
import { promisify } from 'node:util'

const root = join(import.meta.dirname, '..')
const stories = globSync('test/journeys/stories/*.txt', { cwd: root }).sort()
/** On a busy computer, those that are lived by then have to do. Each run begins with others. */
const LONGEST_MS = 150_000
const HELD = /^Every promise held.*$/gm

async function journeys(...args: readonly string[]) {
  // A life that is cut off leaves its files behind.
  const { IN_MEMORY, ...env } = process.env
  if (IN_MEMORY) env.TMPDIR = IN_MEMORY
  const options = { cwd: root, env, timeout: LONGEST_MS, killSignal: 'SIGKILL' } as const
  const lived = promisify(execFile)(process.execPath, ['scripts/journeys.ts', ...args], options)
  const { stdout } = await lived.catch((error) => {
    // What happened in the life that was cut off begins with its time. A promise that broke there doesn't.
    const rest = String(error.stdout).replace(HELD, '')
    if (error.killed && !/^(?!\d{4}-).+/m.test(rest)) return error
    throw new Error(error.stdout || error.stderr || error.message)
  })
  return String(stdout)
}

// Each is a program or two of its own.
suite('whole lives', { concurrency: true }, () => {
  test('the kept stories hold every promise, and go the same way whenever they are lived', async (t) => {
    const [first = '', ...rest] = stories
    const from = Math.floor(Math.random() * rest.length)
    const others = [...rest.slice(from), ...rest.slice(0, from)]
    const shares = [0, 1].map((share) => [first, ...others.filter((_, at) => at % 2 === share)])
    const told = await Promise.all(shares.map((files) => journeys(...files.flatMap((file) => ['--story', file]))))
    const [one = [], other = []] = told.map((text) => text.match(HELD) ?? [])
    t.diagnostic(`${one.length + other.length - 1} of ${stories.length} stories, from ${others[0]}`)
    assert.ok(one[0])
    assert.equal(one[0], other[0])
  })

  test('lives that nobody has lived yet hold every promise', async (t) => {
    const told = await journeys('--seconds', '10', '--cores', '1')
    t.diagnostic(told.trim().replaceAll('\n', ' '))
    assert.match(told, /^[1-9]\d* lives, 0 broken promises$/m)
  })
})
