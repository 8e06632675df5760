import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checkTailscale, listTailscalePeers, listTailscaleProfiles, magicDnsName } from './tailscale-check.ts'
import { type ToolRun, tailscaleInstall } from './tailscale-tool.ts'

const installed = { install: () => 'cli' as const }
const says = (stdout: unknown, stderr = ''): (() => Promise<ToolRun>) => {
  const said = { missing: false, stdout: typeof stdout === 'string' ? stdout : JSON.stringify(stdout), stderr }
  return async () => said
}
const desk = { DNSName: 'Desk.Tail1.ts.net.', TailscaleIPs: ['fd7a:115c:a1e0::1', '100.64.0.1', '10.0.0.1'] }

test('each way in which Tailscale can stand has its word', async () => {
  const cases: readonly (readonly [string, unknown, string?])[] = [
    ['signed-out', { BackendState: 'NeedsLogin', Self: { DNSName: 'desk.example.org.' } }],
    ['not-running', { BackendState: 'Stopped' }],
    ['needs-approval', { BackendState: 'NeedsMachineAuth' }],
    ['not-running', '', 'failed to connect to local tailscaled; is it running?'],
    ['needs-permission', '', 'Access denied: watch IPN bus'],
    ['not-running', '[]'],
    ['magicdns', { BackendState: 'Running', Self: { DNSName: '' } }],
    ['magicdns', { BackendState: 'Running', Self: { DNSName: '100.64.0.1.' } }],
    ['custom-name', { BackendState: 'Running', Self: { DNSName: 'desk.example.org.' } }],
  ]
  for (const [state, stdout, stderr] of cases) {
    const check = await checkTailscale({ ...installed, run: says(stdout, stderr) })
    assert.deepEqual(check, { state }, JSON.stringify(stdout))
  }
  const own = { BackendState: 'Running', Self: { ...desk, DNSName: 'desk.example.org.' } }
  const custom = await checkTailscale({ ...installed, run: says(own), allowCustomDomain: true })
  assert.equal(custom.state === 'ready' && custom.name, 'desk.example.org')
})

test('the first tool that starts decides, and only a missing one is passed over', async () => {
  const asked: string[] = []
  const check = await checkTailscale({
    ...installed,
    candidates: ['/a', '/b', '/c'],
    async run(tool) {
      asked.push(tool)
      const missing = { missing: true, stdout: '', stderr: '' }
      return tool === '/a' ? missing : says({ BackendState: 'Running', Self: desk, CertDomains: ['desk'] })()
    },
  })
  const addresses = ['100.64.0.1', 'fd7a:115c:a1e0::1']
  assert.deepEqual(check, { state: 'ready', name: 'desk.tail1.ts.net', addresses, https: true, cli: '/b' })
  assert.deepEqual(asked, ['/a', '/b'])
  const gone = async () => ({ missing: true, stdout: '', stderr: '' })
  assert.deepEqual(await checkTailscale({ ...installed, run: gone }), { state: 'not-installed' })
})

test('with the macOS app alone no tool runs, and its name service knows the name', async () => {
  const exists = (one: string) => (path: string) => path === one
  const at = { env: { PATH: '/opt/bin' }, home: '/home/ada', platform: 'darwin' } as const
  assert.equal(tailscaleInstall({ ...at, exists: exists('/opt/bin/tailscale') }), 'cli')
  assert.equal(tailscaleInstall({ ...at, exists: exists('/home/ada/Applications/Tailscale.app') }), 'app-only')
  assert.equal(tailscaleInstall({ ...at, exists: () => false }), 'none')

  const app = { install: () => 'app-only' as const, run: () => assert.fail('a tool ran') }
  const utun = { utun3: [{ address: 'fd7a:115c:a1e0::1' }, { address: '100.101.102.103' }] }
  const reverse = async (address?: string) => (address === '100.101.102.103' ? 'desk.tail1.ts.net' : undefined)
  assert.deepEqual(await checkTailscale({ ...app, interfaces: () => utun, reverse }), {
    ...{ state: 'ready', name: 'desk.tail1.ts.net', https: false, cli: null },
    addresses: ['100.101.102.103', 'fd7a:115c:a1e0::1'],
  })
  const silent = { ...app, reverse: async () => undefined }
  assert.deepEqual(await checkTailscale({ ...silent, interfaces: () => utun }), { state: 'no-cli' })
  assert.deepEqual(await checkTailscale({ ...silent, interfaces: () => ({}) }), { state: 'not-running' })
  assert.deepEqual((await listTailscalePeers(app)).peers, [])

  const names = (...found: string[]) => ({ setServers() {}, reverse: async () => found })
  assert.equal(await magicDnsName('100.64.0.1', names('desk.example.org', 'Desk.tail1.ts.net.')), 'desk.tail1.ts.net')
  assert.equal(await magicDnsName('100.64.0.1', names('desk.example.org')), undefined)
  const fails = { setServers() {}, reverse: () => Promise.reject(new Error('no such name')) }
  assert.equal(await magicDnsName('100.64.0.1', fails), undefined)
})

test('the tailnet’s other machines are listed, those first that are there', async () => {
  const told = {
    BackendState: 'Stopped',
    Self: desk,
    Peer: {
      a: { HostName: 'attic', DNSName: 'attic.tail1.ts.net.', Online: false },
      b: { DNSName: 'office.tail1.ts.net.', TailscaleIPs: ['100.64.0.2'], OS: 'Linux', Online: true },
      c: { HostName: 'lent', ID: 'n3', DNSName: 'lent.tail2.ts.net.', Online: true, Active: true },
      d: { HostName: 'nameless' },
      e: 'nobody',
    },
  }
  const { tailnet, peers } = await listTailscalePeers({ ...installed, run: says(told) })
  assert.deepEqual(tailnet, { name: 'tail1.ts.net', magicDnsSuffix: 'tail1.ts.net' })
  assert.deepEqual(
    peers.map(({ id, hostName, tailnet, os }) => [id, hostName, tailnet, os]),
    [
      ['n3', 'lent', 'tail2.ts.net', null],
      ['b', 'office', 'tail1.ts.net', 'linux'],
      ['a', 'attic', 'tail1.ts.net', null],
    ],
  )
  const list = 'ID  Tailnet  Account\r\nab1 tail1.ts.net ada@example.com*\nab2 tail2.ts.net Ada at work\n\nrest\n'
  assert.deepEqual(await listTailscaleProfiles({ ...installed, run: says(list) }), [
    { id: 'ab1', tailnet: 'tail1.ts.net', account: 'ada@example.com', active: true },
    { id: 'ab2', tailnet: 'tail2.ts.net', account: 'Ada at work', active: false },
  ])
})
