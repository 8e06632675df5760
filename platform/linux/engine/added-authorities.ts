import { hash, X509Certificate } from 'node:crypto'
import { existsSync, globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

export interface TrustedHere {
  /** Where an administrator puts certificates that this computer is to trust. */
  readonly added: string
  /** All that it does trust. */
  readonly trusted: string
}

const CERTIFICATE = /-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g

/**
 * What was added to the certificates that this computer came with. The engine has a list of its own in place of those, and
 * would open none of the servers that the app's own requests reach by them.
 */
export function addedAuthorities({ added, trusted }: TrustedHere): X509Certificate[] {
  // Also where some folder there is closed to the person: reading them all at once would fail.
  const files = globSync('**/*.crt', { cwd: added })
  if (!files.length || !existsSync(trusted)) return []
  const all = new Set(readFileSync(trusted, 'utf8').match(CERTIFICATE))
  return files.flatMap((name) => {
    try {
      const texts = readFileSync(join(added, name), 'utf8').match(CERTIFICATE) ?? []
      return texts.filter((text) => all.has(text)).map((text) => new X509Certificate(text))
    } catch {
      return [] // One that is damaged, or root's alone, takes nothing from the others.
    }
  })
}

/**
 * Has the engine trust these for servers, and for nothing else. What the person's own store says of one counts more. The
 * columns of that store, and most values in it, are numbers of PKCS #11, a standard.
 */
export function trustAuthorities(store: string, authorities: readonly X509Certificate[]) {
  const db = new DatabaseSync(store)
  // All at once, since the disk takes its time for each change. A journal that a killed start left would spoil the next store.
  db.exec(/* sql */ `
    PRAGMA journal_mode = MEMORY;
    BEGIN;
    CREATE TABLE IF NOT EXISTS nssPublic (
      id PRIMARY KEY UNIQUE ON CONFLICT ABORT, a0, a1, a2, a3, a11, a80, a81, a82, a101, a102, a170,
      ace536358, ace536359, ace53635a, ace53635b, ace536360, ace5363b4, ace5363b5)`)
  const known = db.prepare('SELECT 1 FROM nssPublic WHERE a11 = ?')
  const next = '(SELECT coalesce(max(id), 0) + 1 FROM nssPublic)'
  const addCertificate = db.prepare(/* sql */ `
    INSERT INTO nssPublic (id, a0, a1, a2, a3, a11, a80, a81, a82, a101, a102, a170)
    VALUES (${next}, x'00000001', x'01', x'00', :name, :raw, x'00000000', :issuer, :serial, :subject, :sha1, x'01')`)
  const [unsaid, no] = [`x'ce534353'`, `x'00'`]
  const addTrust = db.prepare(/* sql */ `
    INSERT INTO nssPublic (id, a0, a1, a2, a81, a82, a170,
      ace536358, ace536359, ace53635a, ace53635b, ace536360, ace5363b4, ace5363b5)
    VALUES (${next}, x'ce534353', x'01', x'00', :issuer, :serial, x'01',
      :trust, ${unsaid}, ${unsaid}, ${unsaid}, ${no}, :sha1, :md5)`)

  for (const { raw, ca } of authorities) {
    if (known.get(raw)) continue
    const { subject, ...names } = namesIn(raw)
    const sha1 = hash('sha1', raw, 'buffer')
    addCertificate.run({ ...names, subject, raw, sha1, name: Buffer.from(sha1.toHex()) })
    // As one that vouches for servers, or as a server's own.
    const trust = Buffer.from(ca ? 'ce534352' : 'ce534351', 'hex')
    addTrust.run({ ...names, trust, sha1, md5: hash('md5', raw, 'buffer') })
  }
  db.exec('COMMIT')
  db.close()
}

/** As they are written in the certificate. */
function namesIn(certificate: Buffer) {
  const [signed = certificate] = valuesIn(certificate)
  const values = valuesIn(signed)
  // Only later versions begin with their number.
  if (values[0]?.[0] === 0xa0) values.shift()
  const [serial, , issuer, , subject] = values as [Buffer, Buffer, Buffer, Buffer, Buffer]
  return { serial, issuer, subject }
}

/** What stands in a list in DER. */
function valuesIn(list: Buffer): Buffer[] {
  const values: Buffer[] = []
  for (let { start } = extent(list, 0); start < list.length; ) {
    const { end } = extent(list, start)
    values.push(list.subarray(start, end))
    start = end
  }
  return values
}

/** Where the content of the value at this place begins, and where it ends. */
function extent(der: Buffer, at: number) {
  const length = der.readUInt8(at + 1)
  const digits = Math.max(0, length - 0x80)
  const start = at + 2 + digits
  return { start, end: start + (digits ? der.readUIntBE(at + 2, digits) : length) }
}
