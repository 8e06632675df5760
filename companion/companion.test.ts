import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createCodes } from './codes.ts'
import { openDevices } from './devices.ts'

test('a code lets one device in, the one before a fresh one still does, and guessing ends both', () => {
  let now = 0
  const codes = createCodes({ now: () => now })
  const shown = () => codes.shown()?.code
  const token = () => codes.shown()?.token
  codes.open()
  const [first, firstToken] = [shown(), token()]
  codes.renew()
  assert.notEqual(token(), firstToken)
  codes.close(firstToken)
  assert.ok(codes.redeem(first), 'an older one closes no newer one')
  assert.deepEqual([codes.shown(), codes.redeem(first)], [null, false])

  codes.open()
  for (let guesses = 0; guesses < 10; guesses += 1) codes.redeem('no code')
  assert.equal(codes.shown(), null)
  codes.open()
  now += 600_000
  assert.deepEqual([codes.shown(), codes.redeem(undefined)], [null, false])
})

test('devices stay known, none by its own secret, and a list that can’t be read stays as it is', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'devices-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'companion/devices.json')
  let now = 5
  const open = () => openDevices(path, () => now)
  const { device, token } = open().add({ name: 'Phone', platform: 'ios' })
  assert.equal(statSync(path).mode & 0o777, 0o600)
  assert.ok(!readFileSync(path, 'utf8').includes(token))
  writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), more: 'kept' }))

  const devices = open()
  assert.equal(devices.of(`${token}x`), undefined)
  now += 60_000
  devices.of(token)
  assert.equal(open().find(device.id)?.lastSeenAt, now)
  assert.equal(JSON.parse(readFileSync(path, 'utf8')).more, 'kept')
  devices.remove(device.id)
  assert.equal(open().of(token), undefined)

  writeFileSync(path, '{not json')
  const damaged = open()
  assert.ok(damaged.unreadable)
  assert.throws(() => damaged.add({ name: 'Phone', platform: 'ios' }), /could not be read/)
  assert.equal(readFileSync(path, 'utf8'), '{not json')
})
