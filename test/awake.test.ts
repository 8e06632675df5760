import assert from 'node:assert/strict'
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { startOwnBus } from '../platform/linux/bus/own-bus.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('the computer stays awake for a routine that is due, and all day as the bots’ home, until the app ends', async (t) => {
  const system = await startOwnBus(t)
  const { home, start, launch } = await startWorld(t, { env: { DBUS_SYSTEM_BUS_ADDRESS: system.address } })
  const [path, name] = ['/org/freedesktop/UPower', 'org.freedesktop.UPower']
  const supply = await system.serve(name, { [path]: { name, properties: { OnBattery: { type: 'b', value: true } } } })
  const plug = (on: boolean) => supply.connection.emitPropertiesChanged(path, name, { OnBattery: !on })

  const taken = join(home.folder, 'holds')
  const program = join(home.folder, 'tools/systemd-inhibit')
  writeFileSync(program, `#!/bin/sh\n[ "$4" = --mode=delay ] || echo $$ >> ${taken}\nshift 4\n"$@"\n:\n`)
  chmodSync(program, 0o755)
  const all = () => (existsSync(taken) ? readFileSync(taken, 'utf8').trim().split('\n').map(Number) : [])
  const holds = () => all().filter((pid) => existsSync(`/proc/${pid}`))

  const { app, page, pages } = await start()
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
  await page.run('fwb.routines.keepAwake(false)')
  await until('no hold', () => holds().length === 0)

  const atLogin = join(home.folder, 'autostart/marlzelk.desktop')
  for (const on of [true, false, true]) {
    await page.run(`fwb.alwaysOnHome.set(${on})`)
    await until(`always on: ${on}`, () => holds().length === Number(on))
    assert.equal(existsSync(atLogin), on)
  }
  void page.run('fwb.windowControls.close()').catch(() => {})
  await until('its last window to close', async () => !(await pages.targets()).length)
  assert.equal(await launch().ended, 0, 'the app that runs has shown its window')
  const again = await pages.showing('Your team is at home')
  const { pid } = (await again.run(`fetch('/api/health').then((answer) => answer.json())`)) as { pid: number }
  home.wish({ exitCode: 1 })
  process.kill(pid, 'SIGKILL')
  await until('a later try', () => home.log().includes('always-on home, trying again'))
  assert.equal(holds().length, 1)
  app.kill('SIGKILL')
  await until('its end', () => holds().length === 0)
})
