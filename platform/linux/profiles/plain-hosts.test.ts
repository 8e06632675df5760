import { hash, X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { createServer as createEncrypted } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openAuthority } from '../../../server/certificates.ts'
import { until } from '../display/test-screen.ts'
import { startProfiles } from './test-pages.ts'

test('a page still reaches its server after a picture from one that wants every request to their host encrypted', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'hosts-'))
  const host = 'box.leads-here.example'
  const certificate = await (await openAuthority(folder)).certify(host)
  const key = new X509Certificate(certificate.cert).publicKey.export({ type: 'spki', format: 'der' })
  const plain = createServer((_, response) => response.setHeader('Content-Type', 'text/html').end('plain')).listen(0)
  const encrypted = createEncrypted(certificate, (_, response) => {
    response.setHeader('Strict-Transport-Security', 'max-age=9999').end()
  }).listen(0)
  await Promise.all([once(plain, 'listening'), once(encrypted, 'listening')])
  const portOf = (server: { address(): unknown }) => (server.address() as AddressInfo).port
  const { pages, stop } = await startProfiles({
    switches: {
      'host-resolver-rules': `MAP ${host} 127.0.0.1`,
      'ignore-certificate-errors-spki-list': hash('sha256', key, 'base64'),
    },
  })
  t.after(async () => {
    await stop()
    rmSync(folder, { recursive: true })
    for (const server of [plain, encrypted]) server.close().closeAllConnections()
  })

  const page = pages.open({})
  await page.load(`http://${host}:${portOf(plain)}/`)
  const asks = `fetch('/').then((answer) => answer.text(), () => 'cut off')`
  await page.run(`fetch('https://${host}:${portOf(encrypted)}/picture', { mode: 'no-cors' }).then(() => 0)`)
  await until(
    () => page.run(asks),
    (answer) => answer === 'plain',
  )
})
