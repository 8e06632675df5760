import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { LocalEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { localOnly, setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { createMadeUpPlaces } from '../switching/made-up-places.ts'
import { createNewFolder } from './new-folder.ts'
import { installPlaceChannels } from './place-channels.ts'

afterEach(() => setLocalOrigin(undefined))

async function ownPage({ packaged = true } = {}) {
  const memory = createMemoryShell()
  const { shell, person, inside } = memory
  const { places, page, mainWindow, did } = await createMadeUpPlaces(memory)
  const asked: unknown[] = []
  installPlaceChannels({
    hub: shell.hub,
    localWorkspaceOnly: localOnly,
    desk: shell.desk,
    mainWindow: mainWindow.current,
    createLocalEnvironment: createNewFolder({
      places,
      packaged,
      homeFolder: '/home/ana',
      defaultDir: () => '/home/ana/.marlzelk',
    }),
    async addFromLink(link, name) {
      asked.push([link, name])
      throw new Error('No server answers there.')
    },
    forgetEnvironment: async (id, how) => void asked.push([id, how]),
    t: englishText.t,
  })
  const { call } = inside(page)
  /** The folder of the new place, or why there is none. */
  const create = async (name: unknown, dataDir?: unknown) => {
    const answer = (await call('environments:create', name, dataDir)) as { error?: string }
    return answer.error ?? (places.current().environments.at(-1) as LocalEntry).dataDir
  }
  return { call, create, did, person, asked, openPage: memory.openPage, inside }
}

test('a new folder is called after its place, and lies where the person wants it', async () => {
  const { create, did } = await ownPage()
  assert.equal(await create('My Work!'), '/home/ana/.marlzelk-my-work')
  assert.equal(await create('Photos', ' /mnt/photos '), '/mnt/photos')
  for (const name of ['Clean', 'profiles', '?!'])
    assert.match(await create(name), /^\/home\/ana\/\.marlzelk-[0-9a-f]{8}$/, name)
  assert.deepEqual(new Set(did()), new Set(['save local']))

  const refusals: [name: unknown, dataDir: unknown, error: string][] = [
    ['  ', undefined, 'name'],
    [7, '', 'name'],
    ['x'.repeat(61), undefined, 'name'],
    ['A', '  ', 'path'],
    ['A', '/a/../b', 'path'],
    ['A', '/a/./b', 'path'],
    ['A', 'photos', 'path'],
    ['my work', undefined, 'duplicate'],
    ['A', '/mnt', 'nested'],
    ['A', '/home/ana/.marlzelk', 'nested'],
  ]
  for (const [name, dataDir, error] of refusals) assert.equal(await create(name, dataDir), error, `${name} ${dataDir}`)
  assert.deepEqual(did(), [])
  assert.equal(await (await ownPage({ packaged: false })).create('A'), 'dev')
})

test('this computer’s page picks a folder, adds a server and forgets a place; no other page does', async () => {
  const { call, person, asked, openPage, inside } = await ownPage()
  const picked = call('environments:pick-dir')
  await person.pick('/mnt/photos')
  assert.deepEqual(await picked, { ok: true, path: '/mnt/photos' })
  const cancelled = call('environments:pick-dir')
  await person.pick()
  assert.deepEqual(await cancelled, { ok: false })

  await assert.rejects(call('environments:add-from-link', 'x.example', 7), /No server answers there/)
  await call('environments:forget', 'w', 'true')
  await call('environments:forget', undefined, true)
  const asIs = [
    ['x.example', undefined],
    ['w', { purge: false }],
    ['', { purge: true }],
  ]
  assert.deepEqual(asked, asIs)

  const other = inside(await openPage('https://office.example/'))
  await assert.rejects(other.call('environments:forget', 'w', true), /only available while using the local server/)
  assert.deepEqual(asked, asIs)
})
