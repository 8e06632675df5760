import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { startProfiles } from './test-pages.ts'

test('a page of this computer comes although the browser’s launcher sets a proxy, or another engine wrote over the settings of this one', async (t) => {
  const server = createServer((_, response) => response.end('here')).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const folder = mkdtempSync(join(tmpdir(), 'profiles-'))
  const program = join(folder, 'launcher')
  const flags = '--proxy-server=socks5://x --host-resolver-rules="MAP * ~NOTFOUND" --force-device-scale-factor=2'
  writeFileSync(program, `#!/bin/sh\nexport TZ=Asia/Tokyo\nchromium ${flags} "$@"\nexit`, { mode: 0o755 })
  const { profiles, pages, stop } = await startProfiles({ folder, program })
  t.after(async () => {
    await stop()
    server.close()
  })
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const first = pages.open({})
  await first.load(url)
  const shown = '[document.body.innerText, devicePixelRatio, Intl.DateTimeFormat().resolvedOptions().timeZone]'
  assert.deepEqual(await first.run(shown), ['here', 2, 'Asia/Tokyo'], 'with all else that the launcher sets')

  await profiles.flags('other')
  const [name = ''] = readdirSync(join(folder, 'engine')).filter((one) => one.startsWith('memory-'))
  const file = join(folder, 'engine', name, 'Preferences')
  writeFileSync(file, readFileSync(file, 'utf8').replace(/(http:\/\/127\.0\.0\.1):\d+/, '$1:9'))
  const page = pages.open({ partition: 'other' })
  const { promise: came, resolve } = Promise.withResolvers<void>()
  await assert.rejects(page.load(url), { text: 'ERR_PROXY_CONNECTION_FAILED' })
  page.on('finished', resolve)
  await came
  assert.equal(await page.run('document.body.innerText'), 'here')
})
