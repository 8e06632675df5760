import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { englishText } from '../../ground/words/native-text.ts'
import { acquireDataDirLease } from '../../this-computer/lease/data-dir-lease.ts'
import { type Machine, thisMachine } from '../../this-computer/lease/machine.ts'
import { createFreeFromOther } from './other-computer.ts'

const computer = (name: string, diskKind = 0xef53): Machine => ({
  ...thisMachine,
  files: { ...thisMachine.files, diskKind: () => diskKind },
  hostName: () => name,
  known: { boot: name, machine: null, namespace: null },
})

test('on a new computer with the old one’s folders, the person says that no other uses them', async (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'freed-'))
  t.after(() => rmSync(dir, { recursive: true }))
  mkdirSync(join(dir, 'data'))
  const data = join(dir, 'data')
  acquireDataDirLease(data, { machine: computer('old') })
  const asked: string[] = []
  let answer = 1
  const freeing = (machine: Machine) =>
    createFreeFromOther({
      desk: { ask: async ({ detail = '' }) => asked.push(detail) && answer },
      defaultDir: data,
      t: englishText.t,
      machine,
    })
  const take = () => acquireDataDirLease(data, { machine: computer('new') })

  const network = 0x6969
  assert.equal(freeing(computer('new', network))(data), undefined)
  assert.deepEqual(asked, [])
  const free = freeing(computer('new'))
  assert.deepEqual([await free(data), await free(data), asked.length], [false, false, 1])
  assert.match(asked[0] ?? '', /^If Marlzelk is not running on another computer/)
  assert.throws(take, /another machine/)

  answer = 0
  assert.equal(await freeing(computer('new'))(data), true)
  take().release()
  assert.equal(free(data), undefined)
  assert.equal(asked.length, 2)

  // As a power cut can leave it.
  writeFileSync(join(data, 'marlzelk-server.lease'), Buffer.alloc(300))
  assert.throws(take, /lease is invalid/)
  assert.equal(await freeing(computer('new'))(data), true)
  take()
})
