import assert from 'node:assert/strict'
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { startOwnBus } from '../platform/linux/bus/own-bus.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('the computer stays awake for a routine that is due, on mains power and for as long as the app lives', async (t) => {
  const system = await startOwnBus(t)
  const { home, start } = await startWorld(t, { env: { DBUS_SYSTEM_BUS_ADDRESS: system.address } })
  const [path, name] = ['/org/freedesktop/UPower', 'org.freedesktop.UPower']
  const supply = await system.serve(name, { [path]: { name, properties: { OnBattery: { type: 'b', value: true } } } })
  const plug = (on: boolean) => supply.connection.emitPropertiesChanged(path, name, { OnBattery: !on })

  const taken = join(home.folder, 'holds')
  const program = join(home.folder, 'tools/systemd-inhibit')
  writeFileSync(program, `#!/bin/sh\n[ "$4" = --mode=delay ] || echo $$ >> ${taken}\nshift 4\n"$@"\n:\n`)
  chmodSync(program, 0o755)
  const all = () => (existsSync(taken) ? readFileSync(taken, 'utf8').trim().split('\n').map(Number) : [])
  const holds = () => all().filter((pid) => existsSync(`/proc/${pid}`))

  const { app, page } = await start()
  const state = () => page.run('fwb.routines.wakeState()') as Promise<{ reason: string; onBattery: boolean }>
  await page.run(`fetch('/api/bots').then((answer) => answer.json()).then(({ bots: [{ id }] }) =>
    fetch('/api/bots/' + id + '/messages', {
      method: 'POST', headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ text: 'in 10 minutes water the plants' }),
    })).then(({ ok }) => ok)`)
  await until('the battery', async () => (await state()).reason === 'battery')
  assert.deepEqual(all(), [], 'not even before the power service had answered')

  plug(true)
  const first = await until('a hold', () => holds()[0])
  assert.equal((await state()).reason, 'due')
  process.kill(first, 'SIGKILL')
  await until('another hold', () => holds().length === 1 && !holds().includes(first))
  app.kill('SIGKILL')
  await until('its end', () => holds().length === 0)
})
