import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { globSync } from 'node:fs'
import { join } from 'node:path'
import { suite, test } from 'node:test'
import { promisify } from 'node:util'

const root = join(import.meta.dirname, '..')
const stories = globSync('test/journeys/stories/*.txt', { cwd: root })

async function journeys(...args: readonly string[]) {
  // They choose a folder in memory for all that they write, unless they are given another one.
  const { TMPDIR: _, ...env } = process.env
  const options = { cwd: root, env }
  const lived = promisify(execFile)(process.execPath, ['scripts/journeys.ts', ...args], options)
  const { stdout } = await lived.catch((error) => {
    throw new Error(error.stdout || error.stderr || error.message)
  })
  return stdout
}

// Each is a program or two of its own.
suite('whole lives', { concurrency: true }, () => {
  test('the kept stories hold every promise, and go the same way whenever they are lived', async () => {
    const [first = ''] = stories
    const lived = [...stories, first]
    const half = lived.length / 2
    const told = await Promise.all(
      [lived.slice(0, half), lived.slice(half)].map((files) => journeys(...files.flatMap((file) => ['--story', file]))),
    )
    const ended = told.join('').match(/^Every promise held.*$/gm) ?? []
    assert.equal(ended.length, stories.length + 1)
    assert.equal(ended.at(-1), ended[0])
  })

  test('lives that nobody has lived yet hold every promise', async (t) => {
    const told = await journeys('--seconds', '10', '--cores', '1')
    t.diagnostic(told.trim().replaceAll('\n', ' '))
    assert.match(told, /^[1-9]\d* lives, 0 broken promises$/m)
  })
})
