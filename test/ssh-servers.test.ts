import assert from 'node:assert/strict'
import { globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import { dirname } from 'node:path'
import { test } from 'node:test'
import { freePort, until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('a server behind SSH opens like any other, also after a killed app and a cut line, and gives way while it is away', async (t) => {
  const { world, file, start } = await startWorld(t)
  const garage = await world.behindSsh({ name: 'Garage' })
  const port = await freePort()
  const place = garage.savedAt(port)
  mkdirSync(dirname(file('environments-custom.json')), { recursive: true })
  writeFileSync(file('environments-custom.json'), JSON.stringify({ version: 2, environments: [place] }))
  const tunnels = () => globSync('/proc/[0-9]*/cmdline').filter((path) => textOf(path).includes(`/${port}:127.0.0.1:`))
  const tunnelIs = (page: { run(script: string): Promise<unknown> }, state: string) =>
    until(`the tunnel is ${state}`, () =>
      page
        .run(
          `new Promise((done) => fwb.serverInstall.onTunnels(({ garage }) => done(garage?.problem ?? garage?.state)))`,
        )
        .then((now) => now === state),
    )

  const first = await start()
  await tunnelIs(first.page, 'up')
  await first.page.run(`fwb.workspaces.add('link', '${place.origin}', '${garage.admit()}')`).catch(() => {})
  await first.pages.showing('Signed in as its owner')
  first.app.kill('SIGKILL')
  await first.app.ended
  assert.equal(tunnels().length, 1, 'ssh outlives the app')

  const { app, page } = await start({ showing: 'Signed in as its owner' })
  assert.equal(tunnels().length, 1)
  await garage.line.stop()
  await until('the end of the way', () => page.run(`fetch('/api/bots').then(() => false, () => true)`))
  await page.run(`document.querySelector('[data-to="/settings"]').click()`)
  await garage.line.start()
  await until('the way', () => page.run(`fetch('/api/bots').then(({ ok }) => ok, () => false)`))
  await until('what was asked for meanwhile', () => page.run(`document.body.innerText.includes('Back to your team')`))
  app.kill('SIGTERM')
  await app.ended
  assert.deepEqual(tunnels(), [])

  await garage.line.stop()
  const away = await start()
  await away.pages.showing('Garage can’t be reached')
  await garage.line.start()
  await away.pages.showing('Signed in as its owner')
  assert.equal(readFileSync(file('ssh-servers/launch-fallback.json'), 'utf8'), '{}')
  away.app.kill('SIGTERM')
  await away.app.ended

  const asked: IncomingMessage[] = []
  const stranger = createServer((request, response) => {
    asked.push(request)
    response.end('{"app":"marlzelk"}')
  })
  await new Promise<void>((done) => stranger.listen(port, '127.0.0.1', done))
  t.after(() => stranger.close())
  const taken = await start()
  await tunnelIs(taken.page, 'port')
  assert.deepEqual(
    asked.map(({ url }) => url),
    [],
  )
})

/** Nothing of a process that has just ended. */
function textOf(path: string) {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
