import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'
import { PART_BYTES } from './forms.ts'
import { refusal } from './refusals.ts'
import type { Progress, Transfer } from './transfer.ts'

/** With which every backup begins. */
const MARK = Buffer.from('KIV-WORKSPACE-1\n')

/** Keeps a backup as it comes, and answers its digest. It is never in memory as a whole. */
export async function receive(
  { file, signal, goOn, report, needRoom }: Transfer,
  answer: Response,
  { size, phase }: { readonly size: number; readonly phase: Progress['phase'] },
): Promise<string> {
  const { body, headers, status } = answer
  const isOther =
    (headers.get('content-length') ?? String(size)) !== String(size) ||
    (headers.get('content-encoding') ?? 'identity') !== 'identity'
  if (status !== 200 || !body || isOther) {
    await body?.cancel()
    throw refusal('downloadHead')
  }
  const digest = createHash('sha256')
  let head = Buffer.alloc(0)
  let received = 0
  let checked = 0
  async function* whole(content: AsyncIterable<Uint8Array>) {
    for await (const bytes of content) {
      received += bytes.length
      if (received > size) throw refusal('tooLong')
      if (head.length < MARK.length) head = Buffer.concat([head, bytes.subarray(0, MARK.length - head.length)])
      digest.update(bytes)
      if (received - checked >= PART_BYTES) {
        checked = received
        goOn()
        await needRoom(size - received)
      }
      report(phase, received, size)
      yield bytes
    }
  }
  await pipeline(body, whole, createWriteStream(file, { flags: 'wx', mode: 0o600 }), { signal })
  if (received < size) throw refusal('tooShort')
  if (!head.equals(MARK)) throw refusal('noArchive')
  return digest.digest('hex')
}
