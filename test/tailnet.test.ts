import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

const SERVED = 'serve --https=443 http://127.0.0.1:8799'
interface State {
  readonly tailnetShare: { readonly on: boolean; readonly origin: string | null; readonly problem: string | null }
  readonly tailscaleProblem?: string
}

test('the person’s other computers open this one over Tailscale, for as long as the app runs and the person wants it', async (t) => {
  const { world, home, file, start } = await startWorld(t)
  const { tailscale } = world
  const begin = async () => {
    const { app, page, pages } = await start()
    const link = (call: string) => page.run(`fwb.companion.${call}`) as Promise<State>
    const isAt = (origin: string | null) =>
      until(`the address ${origin}`, async () => (await link('state()')).tailnetShare.origin === origin)
    const server = async () =>
      ((await page.run(`fetch('/api/health').then((answer) => answer.json())`)) as { pid: number }).pid
    /** The switches that are on in Settings, once they show this. */
    async function switchedOn(says: string) {
      await page.run("location.href = '/settings/phone'").catch(() => {})
      const settings = await pages.showing(says)
      const names = `[...document.querySelectorAll('label:has(:checked) span:first-child')].map((name) => name.innerText)`
      return settings.run(names)
    }
    return { app, link, isAt, server, switchedOn }
  }

  const first = await begin()
  assert.equal((await first.link('setTailscaleComputers(true)')).tailscaleProblem, 'not-running')
  await first.link('keepAwake(true)')
  const holds = () => home.log().match(/phone link: requested an awake hold/g)?.length ?? 0
  assert.equal(holds(), 0, 'nobody can come yet')
  tailscale.change({ state: 'Running' })
  const { tailnetShare } = await first.link('setTailscaleComputers(true)')
  assert.deepEqual(tailnetShare, { on: true, origin: 'https://desk.tail1.ts.net', https: true, problem: null })
  assert.deepEqual(tailscale.serving(), [SERVED])
  const forOthers = ['They can open this one', 'Stay awake for all of them']
  assert.deepEqual(await first.switchedOn('https://desk.tail1.ts.net'), forOthers, 'no phone comes yet')

  first.app.kill('SIGKILL')
  await first.app.ended
  // Another user of this computer could have the server's port by now.
  await until('the end of what was served', () => tailscale.serving().length === 0)
  const second = await begin()
  await until('a hold, though no page has asked', () => holds() === 2)
  await second.isAt('https://desk.tail1.ts.net')
  assert.deepEqual(tailscale.serving(), [SERVED])

  const told = () => home.record().filter(({ message }) => message?.type === 'marlzelk:tailnet-share').length
  const before = told()
  process.kill(await second.server(), 'SIGKILL')
  await until('a new server to hear of it', () => told() > before)
  await second.isAt('https://desk.tail1.ts.net')
  assert.deepEqual(tailscale.serving(), [SERVED])
  second.app.kill('SIGTERM')
  await second.app.ended
  await until('the end of what was served', () => tailscale.serving().length === 0)
  assert.ok(!existsSync(file('tailnet-serve.marker')))

  tailscale.change({ state: 'Stopped', served: [443] })
  const third = await begin()
  await until('why nobody gets here', async () => {
    const { on, problem } = (await third.link('state()')).tailnetShare
    return on && problem === 'not-running'
  })
  // The server hears of Tailscale by itself.
  tailscale.change({ state: 'Running' })
  await third.isAt('http://desk.tail1.ts.net:8799')
  await third.link('refreshTailscale()')
  await third.isAt('https://desk.tail1.ts.net:8443')
  await third.link('setTailscaleComputers(false)')
  assert.deepEqual(tailscale.serving(), [])
})
