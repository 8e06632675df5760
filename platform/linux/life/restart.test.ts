import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { followProgram } from './restart.ts'

const module = new URL('restart.ts', import.meta.url).href

test('the next command starts only once this process has ended, even by force', async () => {
  const script = `
    import { startAfterEnd } from ${JSON.stringify(module)}
    startAfterEnd(['/bin/sh', '-c', 'echo next "$1"', 'sh', "it's one argument"])
    console.log('still here')
    process.stdin.resume()`
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['pipe', 'pipe', 'inherit'] })
  let said = ''
  child.stdout.on('data', (text) => {
    said += text
    if (said === 'still here\n') child.kill('SIGKILL')
  })
  await once(child.stdout, 'end')
  assert.equal(said, "still here\nnext it's one argument\n")
})

test('a program that was moved while it runs is found where it is now, and its next version in its old place', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const [downloads, applications] = [join(folder, 'App'), join(folder, 'my App')]
  writeFileSync(downloads, 'old')
  const now = followProgram(downloads)
  renameSync(downloads, applications)
  assert.equal(now(), applications)
  writeFileSync(downloads, 'new')
  assert.equal(now(), downloads)
  rmSync(downloads)
  rmSync(applications)
  assert.equal(now(), downloads)
})
