import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import test from 'node:test'
import { vouchForServers } from './vouched-servers.ts'

test('the engine trusts plain http only to saved servers that are reached over a private network', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'vouched-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'environments.json')
  const vouched = async (origins: readonly string[], before = '') => {
    const environments = origins.map((origin, n) => ({ id: `place-${n}`, name: 'Server', kind: 'remote', origin }))
    writeFileSync(path, JSON.stringify({ version: 2, activeId: 'local', environments }))
    const list = new Map([['unsafely-treat-insecure-origin-as-secure', before]])
    await vouchForServers({
      path,
      switches: { read: (name) => list.get(name) ?? '', set: (name, value = '') => void list.set(name, value) },
    })
    return [...list.values()].join(' ')
  }

  const [near, tailnet] = ['http://192.168.1.20:8799', 'http://studio.tail1234.ts.net:8799']
  const others = [
    'https://bots.example.com',
    'http://127.0.0.1:8799',
    'http://localhost:3000',
    'http://203.0.113.9:8799',
  ]
  assert.equal(await vouched([near, ...others, 'http://evil.example,x.local', tailnet]), `${near},${tailnet}`)
  assert.equal(await vouched([near], tailnet), `${tailnet},${near}`)
  assert.equal(await vouched(others), '')
})
