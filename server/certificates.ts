import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { isIP } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'

export interface Certificate {
  readonly key: string
  readonly cert: string
}

const run = promisify(execFile)
const NEW_KEY = ['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes']
const NAME = 'Marlzelk test authority'

/** One authority for all servers of a world. Its key never leaves the world's folder, and nobody else trusts it. */
export async function openAuthority(folder: string) {
  const [cert, key] = [join(folder, 'authority.pem'), join(folder, 'authority.key')]
  if (!existsSync(cert)) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    await run('openssl', [...NEW_KEY, '-days', '3650', '-subj', `/CN=${NAME}`, '-keyout', key, '-out', cert])
  }

  return {
    /** For `NODE_EXTRA_CA_CERTS`. */
    file: cert,
    /** For a server under these addresses and names. */
    async certify(...hosts: readonly string[]): Promise<Certificate> {
      const names = hosts.map((host) => `${isIP(host) ? 'IP' : 'DNS'}:${host}`).join(',')
      const about = ['-days', '800', '-subj', `/CN=${hosts[0]}`, '-addext', `subjectAltName=${names}`]
      const use = ['-addext', 'basicConstraints=critical,CA:FALSE', '-addext', 'extendedKeyUsage=serverAuth']
      const { stdout } = await run('openssl', [
        ...NEW_KEY,
        '-CA',
        cert,
        '-CAkey',
        key,
        ...about,
        ...use,
        '-keyout',
        '-',
      ])
      const part = (name: string) => RegExp(`-----BEGIN ${name}-----[^]*?-----END ${name}-----`).exec(stdout)?.[0] ?? ''
      return { key: part('PRIVATE KEY'), cert: part('CERTIFICATE') }
    },
    /** Lets the browser engine trust it in this home, as a person's own certificate store does. */
    async trustIn(home: string) {
      const store = join(home, '.pki/nssdb')
      if (existsSync(join(store, 'cert9.db'))) return
      mkdirSync(store, { recursive: true, mode: 0o700 })
      await run('certutil', ['-d', `sql:${store}`, '-N', '--empty-password'])
      await run('certutil', ['-d', `sql:${store}`, '-A', '-t', 'C,,', '-n', NAME, '-i', cert])
    },
    text: () => readFileSync(cert, 'utf8'),
  }
}
