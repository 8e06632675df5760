import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import { createReadStream, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { type Clock, wait } from '../clock.ts'
import type { Control } from '../control.ts'
import { type Answer, answered, createHandler, NOBODY, refused, row, sentBytes } from '../http.ts'

interface Published {
  readonly version: string
  readonly notes?: string
  /** Of a package of this kind, for this machine. */
  readonly packageType: string
  readonly path: string
}

/** Where the app's makers publish their releases: a feed that they sign, and its files. */
export function openReleases({
  dataDir,
  control,
  clock,
  restart,
}: {
  readonly dataDir: string
  readonly control: Control
  readonly clock: Clock
  restart(): void
}) {
  const keyFile = join(dataDir, 'release-key.pem')
  if (!existsSync(keyFile)) {
    const made = generateKeyPairSync('ed25519').privateKey.export({ format: 'pem', type: 'pkcs8' })
    writeFileSync(keyFile, made, { mode: 0o600 })
  }
  const key = createPrivateKey(readFileSync(keyFile))
  const published = jsonFile(join(dataDir, 'newest.json'))
  const newest = () => (existsSync(join(dataDir, 'newest.json')) ? (published.read() as Published) : undefined)
  const isBroken = (part: string) => control.state().brokenRelease === part

  function feed({ version, notes, packageType, path }: Published) {
    const bytes = readFileSync(path)
    const file = {
      packageType,
      processor: process.arch,
      address: 'file',
      size: bytes.length,
      sha512: createHash('sha512').update(bytes).digest('hex'),
    }
    const release = JSON.stringify({ version, notes, files: [file] })
    const signature = sign(null, Buffer.from(isBroken('signature') ? `${release} ` : release), key)
    return { release, signature: signature.toString('base64') }
  }

  /** As it was published, unless a test wishes one byte of it changed, or some more at its end. */
  async function* sent(path: string) {
    const { releaseMs } = control.state()
    let isFirst = true
    for await (const piece of createReadStream(path, { highWaterMark: 2 ** 18 })) {
      if (isFirst && isBroken('byte')) piece[0] ^= 1
      isFirst = false
      if (releaseMs) await wait(clock, releaseMs)
      yield piece
    }
    if (isBroken('size')) yield Buffer.from('more')
  }

  function ifPublished(answer: (release: Published) => Answer) {
    const release = newest()
    return release ? answer(release) : refused(404, 'nothing was released')
  }

  return {
    /** What the app takes releases by. */
    key: createPublicKey(key).export({ format: 'der', type: 'spki' }).toString('base64'),
    publish: (release: Published) => published.write(release),
    handle: createHandler({
      rows: [
        row({
          at: 'GET /feed.json',
          who: 'anybody',
          answer: () => ifPublished((release) => answered(feed(release))),
        }),
        row({
          at: 'GET /file',
          who: 'anybody',
          answer: () => ifPublished(({ path }) => sentBytes(Readable.from(sent(path)), 'application/octet-stream')),
        }),
      ],
      identify: () => NOBODY,
      control,
      clock,
      restart,
    }),
    begin() {},
    close() {},
  }
}
