import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { installConnectChannels } from './connect-channels.ts'
import { createRailAskers } from './rail-askers.ts'

test('＋ connects what a page names, and does only what it offers', async () => {
  const { shell, openPage, inside } = createMemoryShell()
  const own = await openPage('http://127.0.0.1:8799/rail')
  const other = await openPage('https://office.example/')
  const did: unknown[][] = []
  const network = { tailnet: null, peers: [{ hostName: 'attic' }] }
  const offers = { cloud: true, link: true, address: false }
  installConnectChannels({
    hub: shell.hub,
    askers: createRailAskers({
      isRail: ({ page }) => page === own,
      workspaceOnly: (handler) => handler,
      listsCircle: () => false,
    }),
    choices: () => offers,
    add: {
      cloud: () => void did.push(['cloud']),
      address: () => void did.push(['address']),
      link: (...server) => void did.push(server),
    },
    probe: (...server) => void did.push(server),
    tailscalePeers: () => network,
    t: englishText.t,
  })
  const { call } = inside(own)
  await call('workspaces:add', 'link', ' https://a.example ')
  await call('workspaces:add', 'link', 'a.example', ' ABCD ')
  await call('workspaces:add', 'link', { toString: 'https://a.example' })
  await call('workspaces:add', 'cloud', 'https://a.example')
  await call('workspaces:add', 'link', 'x'.repeat(5_000))
  await call('workspaces:probe', ' a.example ', {})
  const long = 'x'.repeat(4_096)
  const links = [['https://a.example', undefined], ['a.example', 'ABCD'], [], ['cloud'], [long, undefined]]
  assert.deepEqual(did.splice(0), [...links, ['a.example', '']])

  for (const choice of ['address', 'organization', 'toString'])
    await assert.rejects(call('workspaces:add', choice), /isn't something to add/)
  assert.deepEqual(await call('workspaces:tailscale-peers'), network)
  offers.link = false
  assert.deepEqual(await call('workspaces:tailscale-peers'), { tailnet: null, peers: [] })
  await assert.rejects(call('workspaces:probe', 'a.example', ''), /isn't something to add/)
  await assert.rejects(inside(other).call('workspaces:add', 'cloud'), /only available in this app's window/)
  assert.deepEqual(did, [])
})
