import assert from 'node:assert/strict'
import {
  appendFileSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createSendRecords } from './send-records.ts'

const CLOUD = 'https://one.test'

function fileIn(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'records-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'cloud-send.json')
  return { folder, path, open: () => createSendRecords({ path, log() {}, now: () => 7 }) }
}

test('what a send remembers survives a kill at any moment, and a line that was cut off', (t) => {
  const { path, open } = fileIn(t)
  const first = open().cloud(CLOUD)
  first.put('sent', 'bot:a', new Map([['constructor', ['1', '2']]]))
  first.put('chats', '__proto__', { after: 3, id: 'm3' })
  first.put('off', 'bot:b', 'removed')
  first.put('off', 'bot:b', undefined)
  first.set('keptThere', ['composio'])
  appendFileSync(`${path}.changes`, '\n["https://one.test","off","bot:c","yo')
  open().cloud(CLOUD).put('created', 'bot:a', true)

  for (const fold of [false, true, false]) {
    const records = open()
    const kept = records.cloud(CLOUD)
    assert.deepEqual(kept.get('sent', 'bot:a')?.get('constructor'), ['1', '2'])
    assert.deepEqual(kept.get('chats', '__proto__'), { after: 3, id: 'm3' })
    assert.deepEqual([kept.all('off').size, kept.get('created', 'bot:a')], [0, true])
    assert.deepEqual(kept.value('keptThere'), ['composio'])
    if (fold) records.fold()
  }
  assert.equal(existsSync(`${path}.changes`), false)
  assert.equal(statSync(path).mode & 0o777, 0o600)

  // Killed between the new file and the end of the old lines: they must not count twice.
  const stale = `0\n${JSON.stringify([CLOUD, 'sent', 'bot:a'])}`
  writeFileSync(`${path}.changes`, stale)
  assert.ok(open().cloud(CLOUD).get('sent', 'bot:a'))
  open().cloud(CLOUD).put('off', 'bot:d', 'you')
  assert.equal(open().cloud(CLOUD).get('off', 'bot:d'), 'you')
  assert.ok(open().cloud(CLOUD).get('sent', 'bot:a'))
})

test('what is malformed begins anew by itself, and a file that can’t be read is kept', (t) => {
  const { folder, path, open } = fileIn(t)
  const entry = {
    off: { a: 'you', b: 'nonsense' },
    created: { 'bot:x': true, 'login:y': true },
    release: [{ id: 'mcp:a', label: 'A', digest: 'd' }, { id: 3 }],
    keptThere: ['composio', 'rm -rf', 7, 'composio'],
    verified: { 't-1': { newest: 'm9', rows: 9, there: 9, leaf: 'm9' }, 't-2': { newest: 3 } },
    whole: { at: 'soon' },
    last: { at: 5, result: {} },
    arrived: { bots: -2, skills: 2, chats: 'many' },
  }
  writeFileSync(path, JSON.stringify({ auto: true, clouds: { [CLOUD]: entry } }))
  const read = open().cloud(CLOUD)
  assert.deepEqual([...read.all('off')], [['a', 'you']])
  assert.deepEqual([...read.all('created').keys()], ['bot:x'])
  assert.deepEqual(read.value('release'), [{ id: 'mcp:a', label: 'A', digest: 'd' }])
  assert.deepEqual(read.value('keptThere'), ['composio'])
  assert.deepEqual([...read.all('verified')], [['t-1', entry.verified['t-1']]])
  assert.deepEqual([read.value('whole'), read.value('last')?.result.failed], [null, []])
  const { bots, skills, chats } = read.value('arrived')
  assert.deepEqual([bots, skills, chats], [0, 2, { conversations: 0, messages: 0 }])

  writeFileSync(path, '{"clouds":{"https://one.test":{"off":{"a":')
  const damaged = open()
  assert.equal(damaged.cloud(CLOUD).all('off').size, 0)
  assert.deepEqual(readdirSync(folder), ['cloud-send.json'], 'nothing was changed yet')
  damaged.cloud(CLOUD).put('off', 'b', 'you')
  assert.match(readFileSync(join(folder, 'cloud-send.json.kept-7'), 'utf8'), /"a":$/)
  assert.deepEqual([...open().cloud(CLOUD).all('off').keys()], ['b'])
})

test('what is kept of a Cloud follows it to a new address, and another Cloud there begins anew', (t) => {
  const { open } = fileIn(t)
  const records = open()
  const note = (origin: string) => [...records.cloud(origin).all('off').keys()]
  records.cloud(CLOUD).put('off', 'bot:a', 'removed')
  records.meet(CLOUD, 'first')
  assert.deepEqual(note(CLOUD), ['bot:a'])

  records.meet(CLOUD, 'second')
  assert.deepEqual(note(CLOUD), [])
  records.cloud(CLOUD).put('off', 'bot:b', 'removed')
  records.meet('https://two.test', 'first')
  assert.deepEqual(note('https://two.test'), ['bot:a'])
  const later = open()
  later.meet('https://three.test', 'second')
  assert.deepEqual([...later.cloud('https://three.test').all('off').keys()], ['bot:b'])
  assert.deepEqual([...later.cloud('https://two.test').all('off').keys()], ['bot:a'])
})
