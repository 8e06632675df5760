import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { launchFallbackFile } from './launch-fallback.ts'
import { createSshLaunch } from './ssh-launch.ts'
import type { TunnelView } from './ssh-tunnels.ts'

const garage: RemoteEntry = {
  ...{ id: 'garage', kind: 'remote', name: 'Gar<b>age', origin: 'http://127.0.0.1:47100' },
  ssh: { target: 'garage', localPort: 47_100, remotePort: 8799, folder: 'zelk' },
}

/** Pages and boxes take a few turns to come. */
async function calm() {
  for (let turns = 0; turns < 10; turns += 1) await settle()
}

/** A window that is made onto the server, whose tunnel a test opens and closes. */
async function launch({ stored = {} as unknown, switches = true, activeId = 'garage' } = {}) {
  const { shell, openPage, person, seen } = createMemoryShell()
  const window = shell.windows.holding(await openPage('about:blank'))
  assert.ok(window)
  const clock = createMadeUpClock()
  const did: string[] = []
  let [state, isShowing, saved]: [TunnelView['state'], boolean, unknown] = ['connecting', true, stored]
  let answer = (_: boolean) => {}
  const load = window.page.load
  Object.assign(window.page, {
    load(url: string) {
      const isOwn = url.startsWith('data:') && decodeURIComponent(url)
      did.push(isOwn ? (/<title>(.*)<\/title>/.exec(isOwn)?.[1] ?? '') : url)
      return load(url)
    },
  })
  const ssh = createSshLaunch({
    tunnels: {
      view: () => ({ garage: { state } }),
      ready: (_, ms) =>
        new Promise((done) => {
          answer = done
          clock.after(ms as number, () => done(false))
        }),
    },
    entries: () => [garage],
    activeId: () => activeId,
    showingLocal: () => isShowing,
    async switchTo(id) {
      did.push(`to ${id}`)
      if (switches) activeId = id
    },
    desk: shell.desk,
    parent: () => window,
    words: englishText,
    store: launchFallbackFile({
      read: () => saved,
      write(value) {
        saved = value
      },
    }),
    clock,
    log() {},
  })
  async function opens() {
    void ssh.open(window as AppWindow, garage)
    await until('the first page', () => window?.page.url().startsWith('data:'))
    await calm()
  }
  return {
    ...{ ssh, clock, did, window, person, seen },
    saved: () => saved,
    opens,
    /** It doesn't answer in time. */
    async fails() {
      await opens()
      await clock.pass(15_000)
      await calm()
    },
    async becomes(next: TunnelView['state']) {
      state = next
      answer(next === 'up')
      ssh.tunnelsChanged({ garage: { state } })
      await calm()
    },
    goTo(id: string) {
      activeId = id
      ssh.placeChanged(id)
    },
    show(local: boolean) {
      isShowing = local
    },
  }
}
const connecting = 'Connecting to Gar&lt;b&gt;age…'

test('a server that answers opens after the page that says so, and nothing is kept', async () => {
  const { opens, becomes, did, saved, seen } = await launch()
  await opens()
  await becomes('up')
  assert.deepEqual([did, saved(), seen.boxes], [[connecting, garage.origin], {}, []])
})

test('nobody who has gone elsewhere, or closed the window, is taken anywhere', async () => {
  for (const leave of [
    ({ goTo }: Awaited<ReturnType<typeof launch>>) => goTo('office'),
    ({ window }: Awaited<ReturnType<typeof launch>>) => window.destroy(),
  ]) {
    const { opens, clock, did, seen, ...all } = await launch()
    await opens()
    leave({ opens, clock, did, seen, ...all })
    await clock.pass(15_000)
    assert.deepEqual([did, seen.boxes], [[connecting], []])
  }
})

test('this computer stands in for a server that is away, and makes way for it within ten minutes', async () => {
  const { fails, clock, becomes, did, saved, seen, show } = await launch()
  await fails()
  assert.deepEqual(did, [connecting, 'to local'])
  assert.deepEqual(saved(), { id: 'garage', chose: false, at: 15_000 })
  assert.match(seen.boxes[0]?.detail ?? '', /didn’t open in time.*This computer stays open/)
  assert.deepEqual(seen.boxes[0]?.buttons, ['OK', 'Stay on This computer'])
  await becomes('noServer')
  await clock.pass(590_000)
  // My Cloud on screen only puts it off.
  show(false)
  await becomes('up')
  assert.equal(did.length, 2)
  show(true)
  await clock.pass(5_000)
  assert.deepEqual([did.at(-1), saved(), seen.boxes.length], ['to garage', {}, 0])
})

test('the person is asked once when they said that they stay, after ten minutes, and after a restart', async () => {
  const cases = [
    async () => {
      const made = await launch()
      await made.fails()
      await made.person.answer('Stay on This computer')
      return made
    },
    async () => {
      const made = await launch()
      await made.fails()
      await made.person.answer('OK')
      await made.clock.pass(600_000)
      return made
    },
    () => launch({ stored: { id: 'garage', chose: false, at: 0 }, activeId: 'local' }),
  ]
  for (const begin of cases) {
    const { becomes, person, seen, did, saved } = await begin()
    await calm()
    for (const state of ['up', 'down', 'up', 'down', 'up'] as const) await becomes(state)
    assert.equal(seen.boxes.length, 1)
    await becomes('down')
    await person.answer('Switch to it')
    assert.notEqual(did.at(-1), 'to garage')
    await person.answer('OK')
    await becomes('up')
    assert.equal((saved() as { chose: boolean }).chose, true)
    await person.answer('Switch to it')
    await calm()
    assert.deepEqual([did.at(-1), saved(), seen.boxes.length], ['to garage', {}, 0])
  }
})

test('whoever goes to another place, or says not now, is asked nothing more', async () => {
  for (const end of ['place', 'answer'] as const) {
    const { becomes, person, seen, saved, goTo } = await launch({
      stored: { id: 'garage', chose: true, at: 0 },
      activeId: 'local',
    })
    await becomes('up')
    if (end === 'place') goTo('office')
    else await person.answer('Not now')
    await calm()
    await becomes('up')
    assert.deepEqual([seen.boxes, saved()], [[], {}], end)
  }
})

test('where this computer can’t open either, the window says so and goes on once the server answers', async () => {
  const { fails, becomes, did, saved, seen } = await launch({ switches: false })
  await fails()
  assert.deepEqual(did.splice(0), [connecting, 'to local', 'Gar&lt;b&gt;age can’t be reached'])
  for (const state of ['up', 'down', 'up'] as const) await becomes(state)
  assert.deepEqual([did, saved(), seen.boxes], [[garage.origin], {}, []])
})
