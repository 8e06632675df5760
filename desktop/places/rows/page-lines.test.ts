import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { createHomeAlone, installPageLines, type OwnWorkspace } from './page-lines.ts'

const cloud = { id: 'c', kind: 'remote', name: 'My Cloud', origin: 'https://cloud.example' } as const
const office = { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example' } as const

afterEach(() => setLocalOrigin(undefined))

async function pages() {
  const { shell, openPage, inside } = createMemoryShell()
  setLocalOrigin('http://127.0.0.1:8799')
  const own = await openPage('http://127.0.0.1:8799/')
  const home = await openPage(`${cloud.origin}/`)
  const facts = {
    state: { environments: [cloud], activeId: 'c' } as EnvironmentsState,
    home: cloud.origin as string | undefined,
    workspaces: [] as unknown[],
    running: undefined as OwnWorkspace | undefined,
    wait: false,
  }
  const places = { current: () => facts.state }
  installPageLines({
    hub: shell.hub,
    workspaceOnly: (handler) => handler,
    places,
    homeAlone: createHomeAlone({ places, cloudHome: () => facts.home, workspaces: () => facts.workspaces }),
    isHomePage: ({ page }) => page === home,
    ownWorkspace: () => facts.running,
    movedBotsWait: () => facts.wait,
    homeLine: () => ({ kind: 'left', name: 'Acme' }),
  })
  return { facts, own: inside(own), home: inside(home) }
}

test('a page learns of its own place alone, and the home’s page whether there is any other', async () => {
  const { facts, own, home } = await pages()
  const summary = { local: false, name: 'My Cloud', origin: cloud.origin }
  assert.deepEqual(await home.call('workspaces:state'), { ...summary, home: true })
  assert.deepEqual(await own.call('workspaces:state'), summary)
  facts.workspaces = ['lab']
  assert.deepEqual(await home.call('workspaces:state'), summary)
  facts.workspaces = []
  facts.state = { environments: [cloud, office], activeId: 'c' }
  assert.deepEqual(await home.call('workspaces:state'), summary)
  facts.state = { environments: [cloud], activeId: 'c' }
  facts.home = undefined
  assert.deepEqual(await home.call('workspaces:state'), summary)
})

test('this computer’s page says which workspace runs, and other pages never do', async () => {
  const { facts, own, home } = await pages()
  const left = { kind: 'left', name: 'Acme' }
  assert.deepEqual(await own.call('workspaces:line'), left)
  facts.state = { environments: [], activeId: 'local' }
  facts.home = undefined
  const here = { local: true, name: 'This computer' }

  facts.running = { kind: 'profile', id: 'lab', name: 'Lab' }
  assert.deepEqual(await own.call('workspaces:state'), { ...here, profile: 'lab', profileName: 'Lab' })
  assert.deepEqual(await own.call('workspaces:line'), { kind: 'profile', name: 'Lab' })
  assert.deepEqual([await home.call('workspaces:state'), await home.call('workspaces:line')], [here, left])

  facts.running = { kind: 'clean' }
  assert.deepEqual(await own.call('workspaces:state'), here)
  assert.deepEqual(await own.call('workspaces:line'), { kind: 'clean' })
  facts.wait = true
  assert.deepEqual(await own.call('workspaces:line'), { kind: 'clean', saved: true })
})
