import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { startProfiles } from './test-pages.ts'

test('a page of this computer comes although another engine wrote over the settings of this one', async (t) => {
  const server = createServer((_, response) => response.end('here')).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { profiles, pages, folder, stop } = await startProfiles()
  t.after(async () => {
    await stop()
    server.close()
  })
  await profiles.flags(undefined)
  const file = join(folder, 'engine/Default/Preferences')
  writeFileSync(file, readFileSync(file, 'utf8').replace(/(http:\/\/127\.0\.0\.1):\d+/, '$1:9'))

  const page = pages.open({})
  const { promise: came, resolve } = Promise.withResolvers<void>()
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  await assert.rejects(page.load(url), { text: 'ERR_PROXY_CONNECTION_FAILED' })
  page.on('finished', resolve)
  await came
  assert.equal(await page.run('document.body.innerText'), 'here')
})
