import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, globSync, readFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { dirname } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

interface State {
  readonly enabled: boolean
  readonly error?: string
  readonly pairing: { readonly code: string } | null
  readonly devices: readonly { readonly id: string; readonly name: string; readonly routes: string }[]
}

const PHONES = 'http://127.0.0.1:8810'
const ask = (path: string, { token, body, method }: { token?: string; body?: object; method?: string } = {}) =>
  fetch(PHONES + path, {
    method: method ?? (body ? 'POST' : 'GET'),
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    ...(body && { body: JSON.stringify(body) }),
  })
const isClosed = () =>
  ask('/').then(
    () => false,
    () => true,
  )
/** The companions that run in this network, which is the test's own. */
const companions = (app: { pid: number }) =>
  spawnSync('ps', ['-o', 'pid=,args=', '--ppid', String(app.pid)], { encoding: 'utf8' })
    .stdout.split('\n')
    .flatMap((line) => (line.includes('marlzelk-companion') ? [Number.parseInt(line, 10)] : []))
const origins = () => [...readFileSync('/proc/net/unix', 'utf8').matchAll(/\S+\/origin\.sock/g)].map(([path]) => path)

test('a phone pairs at home, talks with the bots and goes on after a restart, until the person ends it', async (t) => {
  const { home, start } = await startWorld(t)
  const begin = async () => {
    const { app, page } = await start()
    return { app, page, link: (call: string) => page.run(`fwb.companion.${call}`) as Promise<State> }
  }
  const first = await begin()
  assert.ok(await isClosed())
  const taken = createServer().listen(8811, '127.0.0.1')
  await once(taken, 'listening')
  assert.match((await first.link('start()')).error ?? '', /^port 8811 is already serving another companion/)
  taken.close()

  async function pair(deviceName: string) {
    const { pairing } = await first.link('pairing(true)')
    const answer = await ask('/api/pair', { body: { code: pairing?.code, deviceName } })
    return ((await answer.json()) as { token: string }).token
  }
  assert.equal((await first.link(`start(['wifi'])`)).error, undefined)
  const [token] = [await pair('Phone'), await pair('Tablet')]
  assert.equal((await ask('/api/bots')).status, 401)
  const { bots } = (await (await ask('/api/bots', { token })).json()) as { bots: { id: string; threadId: string }[] }
  const [bot] = bots
  await ask(`/api/bots/${bot?.id}/messages`, { token, body: { text: 'Hello from outside' } })
  await until('its answer', async () => {
    const { messages } = (await (await ask(`/api/threads/${bot?.threadId}/messages`, { token })).json()) as {
      messages: { role: string; text: string }[]
    }
    return messages.some(({ role, text }) => role !== 'user' && text === 'Hello from outside')
  })
  const change = (body: object) => ask('/api/config', { token, method: 'PUT', body })
  assert.deepEqual(
    [(await change({ openai: { key: 'k1' } })).status, (await change({ language: 'de' })).status],
    [200, 403],
  )
  const told = home.record().map(({ message }) => message?.type)
  assert.ok(told.includes('marlzelk:phone-secret-key'), 'the server can open what phones seal')
  const [origin = ''] = origins()
  first.app.kill('SIGKILL')
  await until('the end of all that it left', () => !existsSync(dirname(origin)))
  assert.ok(await isClosed())

  const second = await begin()
  await until('the phone to be in again', async () => !(await isClosed()) && (await ask('/api/bots', { token })).ok)
  const { devices } = await second.link('state()')
  assert.deepEqual(
    devices.map(({ name }) => name),
    ['Phone', 'Tablet'],
  )
  await second.page.run(`history.pushState(null, '', '/settings/phone'); dispatchEvent(new PopStateEvent('popstate'))`)
  await until('the phone to be kept to the network at home', async () => {
    await second.page.run(`(() => {
      const box = [...document.querySelectorAll('label')].find(({ innerText }) => innerText.startsWith('Phone may come'))
      if (!box) [...document.querySelectorAll('button')].find(({ innerText }) => innerText === 'Change…')?.click()
      if (box?.control.checked) box.click()
    })()`)
    const [phone, tablet] = (await second.link('state()')).devices
    return phone?.routes === 'local' && tablet?.routes === 'any'
  })
  await second.link('stop()')
  assert.ok(await isClosed())
  const { devices: left } = await second.link(`revoke('${devices[0]?.id}')`)
  assert.deepEqual(left, [devices[1]])

  const starting = second.link('start()')
  // Caught before it is ready.
  while (!companions(second.app)[0]) await new Promise((next) => setTimeout(next, 5))
  process.kill(companions(second.app)[0] as number, 'SIGSTOP')
  assert.equal((await second.link('stop()')).enabled, false)
  assert.deepEqual([(await starting).enabled, companions(second.app), origins()], [false, [], []])

  second.app.kill('SIGTERM')
  await second.app.ended
  const third = await begin()
  assert.equal((await third.link('state()')).enabled, false)
  assert.ok(await isClosed())
  assert.doesNotMatch(home.log(), /kiv_(companion|pairing)_/)
  assert.deepEqual(globSync(`${home.folder}/.marlzelk-companion/*.tmp`), [])
})
