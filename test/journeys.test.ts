import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { globSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { promisify } from 'node:util'

const root = join(import.meta.dirname, '..')
const stories = globSync('test/journeys/stories/*.txt', { cwd: root })

/** Lives stories one after another, and answers how each ended. */
async function live(...files: readonly string[]) {
  const args = ['scripts/journeys.ts', ...files.flatMap((file) => ['--story', file])]
  const { stdout } = await promisify(execFile)(process.execPath, args, { cwd: root }).catch((error) => {
    throw new Error(error.stdout || error.stderr || error.message)
  })
  return stdout.match(/^Every promise held.*$/gm) ?? []
}

test('the kept stories hold every promise, and go the same way whenever they are lived', async () => {
  const [first = ''] = stories
  const ended = await live(...stories, first)
  assert.equal(ended.length, stories.length + 1)
  assert.equal(ended.at(-1), ended[0])
})
