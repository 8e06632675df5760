import assert from 'node:assert/strict'
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openWorld } from '../../../server/world.ts'
import { createMemoryShell } from '../../memory/shell.ts'
import { until } from '../../memory/turns.ts'
import { openUpdateClient } from './update-client.ts'

/** An installed AppImage of version 1.0.0, and its makers. */
async function installed(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'updates-'))
  t.after(() => rmSync(home, { recursive: true }))
  const world = await openWorld({ home, sockets: false })
  const releases = await world.releases()
  const applications = join(home, 'applications')
  const app = join(applications, 'Marlzelk.AppImage')
  mkdirSync(applications)
  writeFileSync(app, 'old')
  chmodSync(app, 0o750)

  async function open() {
    const { shell, seen } = createMemoryShell({ folder: home })
    const { life } = shell
    writeFileSync(join(life.folder('resources'), 'release-source.json'), JSON.stringify(releases.source()))
    const said: unknown[] = []
    const client = await openUpdateClient({
      life,
      fetch: (url, init) => world.fetch(url, init ?? {}),
      env: { APPIMAGE: app, XDG_CACHE_HOME: join(home, 'caches') },
      restart: life.quit,
      log() {},
    })
    client.on('update-available', ({ version }) => said.push(version))
    client.on('update-not-available', () => said.push('newest'))
    client.on('download-progress', ({ percent }) => said.push(percent))
    client.on('error', (error) => said.push(error))
    return { client, life, said, seen }
  }
  function publish(version: string, text: string) {
    const path = join(home, `release-${version}`)
    writeFileSync(path, text)
    releases.publish({ version, packageType: 'AppImage', path })
  }
  const fetched = () => releases.asked().filter(({ url }) => url === '/file').length
  const inPlace = () => [readFileSync(app, 'utf8'), statSync(app).mode & 0o777, readdirSync(applications).length]
  return { home, releases, open, publish, fetched, inPlace, applications }
}

test('a newer release takes the app’s place as it ends, and is fetched once', async (t) => {
  const { open, publish, fetched, inPlace, applications } = await installed(t)
  publish('1.0.0', 'the same')
  const first = await open()
  assert.throws(first.client.quitAndInstall)
  await first.client.checkForUpdates()
  publish('1.1.0', 'new')
  await first.client.checkForUpdates()
  await first.client.downloadUpdate()
  assert.deepEqual(first.said, ['newest', '1.1.0', 100])

  // Killed here, it finds the file again. What a killed install left goes.
  writeFileSync(join(applications, '.Marlzelk.AppImage.next'), 'half')
  const second = await open()
  assert.deepEqual(inPlace(), ['old', 0o750, 1])
  await second.client.checkForUpdates()
  await second.client.downloadUpdate()
  assert.equal(fetched(), 1)
  second.client.quitAndInstall()
  await until('the end', () => second.seen.exits.length > 0, 10_000)
  assert.deepEqual(inPlace(), ['new', 0o750, 1])
})

test('whoever quits gets the new version with their next start, unless they chose otherwise', async (t) => {
  const { open, publish, inPlace } = await installed(t)
  publish('1.1.0', 'new')
  for (const [on, text] of [
    [false, 'old'],
    [true, 'new'],
  ] as const) {
    const { client, life, seen } = await open()
    client.installOnQuit(on)
    await client.checkForUpdates()
    await client.downloadUpdate()
    life.quit()
    await until('the end', () => seen.exits.length > 0, 10_000)
    assert.equal(inPlace()[0], text)
  }
})

test('whoever has moved the app’s file meanwhile reads that it has to be started there', async (t) => {
  const { open, publish, applications, fetched } = await installed(t)
  publish('1.1.0', 'new')
  const { client, said, seen } = await open()
  await client.checkForUpdates()
  await client.downloadUpdate()
  renameSync(join(applications, 'Marlzelk.AppImage'), join(applications, 'Mine.AppImage'))
  client.quitAndInstall()
  await until('the failure', () => Object(said.at(-1)).code === 'EACCES', 10_000)
  await assert.rejects(client.downloadUpdate(), { code: 'EACCES' })
  assert.deepEqual([seen.exits, readdirSync(applications), fetched()], [[], ['Mine.AppImage'], 1])
})

test('nothing comes that the makers didn’t sign, and what was changed since isn’t installed', async (t) => {
  const { home, releases, open, publish, inPlace } = await installed(t)
  publish('1.1.0', 'new')
  const { client, said, seen } = await open()
  releases.wish({ brokenRelease: 'signature' })
  await assert.rejects(client.checkForUpdates(), { code: 'ERR_UPDATER_INVALID_SIGNATURE' })
  releases.wish({ wishes: [{ at: 'GET /feed.json', answer: { status: 200, body: 'x'.repeat(70_000) } }] })
  await assert.rejects(client.checkForUpdates(), { code: 'ERR_UPDATER_INVALID_RELEASE_FEED' })
  releases.wish({ wishes: [{ at: 'GET /feed.json', answer: { status: 503 } }] })
  await assert.rejects(client.checkForUpdates(), /HTTP 503/)
  releases.wish({})
  await client.checkForUpdates()
  const pending = join(home, 'caches/marlzelk-updater/pending')
  for (const brokenRelease of ['size', 'byte'] as const) {
    releases.wish({ brokenRelease })
    await assert.rejects(client.downloadUpdate(), { code: 'ERR_UPDATER_CHECKSUM_MISMATCH' })
    assert.deepEqual(readdirSync(pending), [])
  }
  releases.wish({})
  await client.downloadUpdate()
  writeFileSync(client.downloaded()?.path ?? '', 'bad')
  client.quitAndInstall()
  await until('the failure', () => Object(said.at(-1)).code === 'ERR_UPDATER_CHECKSUM_MISMATCH', 10_000)
  assert.deepEqual([inPlace(), seen.exits], [['old', 0o750, 1], []])
  assert.throws(client.quitAndInstall)
})
