import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'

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
