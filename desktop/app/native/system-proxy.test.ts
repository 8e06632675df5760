import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSystemProxy, type ProxyEnvironment, systemProxyEnvironment } from './system-proxy.ts'

const settings = ({ enabled = '1', host = 'proxy.example', port = '8080', exceptions = ['*.local'] } = {}) => `
<dictionary> {
  ExceptionsList : <array> {
${exceptions.map((entry, index) => `    ${index} : ${entry}`).join('\n')}
  }
  HTTPSEnable : ${enabled}
  HTTPSPort : ${port}
  HTTPSProxy : ${host}
  __SCOPED__ : <dictionary> {
    en0 : <dictionary> {
      HTTPSProxy : inner.example
    }
  }
}
`
const read = (printed: string, env: NodeJS.ProcessEnv = {}, platform: NodeJS.Platform = 'darwin') =>
  systemProxyEnvironment({ platform, env, run: async () => printed })

test('the system’s proxy reaches the server with everything that goes around it', async () => {
  const exceptions = ['*.local', '169.254/16', '10/8', '192.168.1.77/30', '0/0', '1.2.3.4/33', '1.2.300/8']
  const found = await read(settings({ exceptions }), { NO_PROXY: ' intranet,,localhost ' })
  const direct = [
    ...['intranet', 'localhost', '*.local', '169.254.0.0-169.254.255.255', '10.0.0.0-10.255.255.255'],
    ...['192.168.1.76-192.168.1.79', '0.0.0.0-255.255.255.255', '1.2.3.4/33', '1.2.300/8'],
    ...['127.0.0.1', '::1', '[::1]'],
  ].join(',')
  const https = 'http://proxy.example:8080'
  const expected = { HTTPS_PROXY: https, https_proxy: https, NO_PROXY: direct, no_proxy: direct }
  assert.deepEqual(found, { ...expected, NODE_USE_ENV_PROXY: '1' })
  assert.equal((await read(settings({ host: 'fd00::1' }))).HTTPS_PROXY, 'http://[fd00::1]:8080')
})

test('no proxy is added where there is none, or where the person named one', async () => {
  assert.deepEqual(await read(settings(), {}, 'linux'), {})
  for (const env of [{ HTTPS_PROXY: 'http://mine' }, { http_proxy: 'http://mine' }, { no_proxy: 'a, *' }])
    assert.deepEqual(await read(settings(), env), {})
  for (const off of [{ enabled: '0' }, { host: '' }, { port: '0' }, { port: '70000' }])
    assert.deepEqual(await read(settings(off)), {})
  assert.deepEqual(await read(''), {})
})

test('a slow look never replaces what a later one found', async () => {
  const looks: ((found: ProxyEnvironment) => void)[] = []
  const proxy = createSystemProxy(() => new Promise((found) => looks.push(found)))
  const both = [proxy.refresh(), proxy.refresh()]
  assert.deepEqual(proxy.latest(), {})
  looks[1]?.({ HTTPS_PROXY: 'new' })
  looks[0]?.({ HTTPS_PROXY: 'old' })
  await Promise.all(both)
  assert.deepEqual(proxy.latest(), { HTTPS_PROXY: 'new' })
})
