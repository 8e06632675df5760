import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import type { SharedOperation } from '../../job.ts'
import type { Way } from '../boundary/walk.ts'
import { heedStop } from '../heed-stop.ts'
import { Refusal } from '../refusal.ts'
import { replaceContent } from './replace-content.ts'
import { openSharedFile, READ_LIMIT, type SharedFile, withWay } from './shared-file.ts'

const WRITE_LIMIT = 256 * 1024

export const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

interface Plan {
  /** A file that isn't there yet, or one that is. */
  readonly makes: 'always' | 'if-missing' | 'never'
  /** What the file holds from `offset` on, where it then ends; nothing where the file goes. */
  next(content: Buffer): { readonly bytes: Buffer; readonly offset?: number } | undefined
}

/** Each tests what the bot gave before anything is touched. */
const PLANS = {
  write_file({ content, encoding, expected_sha256 }) {
    if (typeof content !== 'string') throw new Refusal('Give file content to write')
    const bytes = bytesOf('content', content, encoding)
    if (bytes.length > WRITE_LIMIT) throw new Refusal('A file written here is limited to 256 KiB')
    return { makes: expected_sha256 === undefined ? 'always' : 'never', next: () => ({ bytes }) }
  },
  edit_file({ old_text: old, new_text: text }) {
    if (typeof old !== 'string' || old === '' || typeof text !== 'string') {
      throw new Refusal('Give old_text to find and new_text to put in its place')
    }
    if (bytesOf('new_text', text).length > WRITE_LIMIT) throw new Refusal('new_text is limited to 256 KiB')
    bytesOf('old_text', old)
    return { makes: 'never', next: (content) => ({ bytes: editedText(content, old, text) }) }
  },
  append_file({ content, encoding }) {
    if (typeof content !== 'string') throw new Refusal('Give content to append')
    const bytes = bytesOf('content', content, encoding)
    if (bytes.length > WRITE_LIMIT) throw new Refusal('Content appended at once is limited to 256 KiB')
    return { makes: 'if-missing', next: ({ length }) => ({ bytes, offset: length }) }
  },
  delete_file({ expected_sha256 }) {
    if (expected_sha256 === undefined) {
      throw new Refusal('Read the file first and pass its sha256 as expected_sha256 to delete it')
    }
    return { makes: 'never', next: () => undefined }
  },
} satisfies Record<string, (operation: SharedOperation) => Plan>

type ChangeAction = keyof typeof PLANS

/** `look` goes the way to the file, with all that forbids the change. */
export async function changeFile(
  action: ChangeAction,
  operation: SharedOperation,
  look: () => Way,
  signal: AbortSignal,
): Promise<object> {
  const isThere = withWay(look, ({ missing }) => missing.length === 0)
  const { makes, next }: Plan = PLANS[action](operation)
  await heedStop(signal)
  const isNew = makes === 'always' || (makes === 'if-missing' && !isThere)
  if (isNew) makeMissingFolders(look)
  using file = openSharedFile(look, isNew ? 'create' : action === 'delete_file' ? 'read' : 'change')
  try {
    await heedStop(signal)
    // From here on nothing waits: what the person saves meanwhile would be lost.
    const old = file.read()
    const { expected_sha256: expected } = operation
    if (expected !== undefined && sha256(old) !== expected) {
      throw new Refusal('File changed since it was read. Read it again first.')
    }
    const change = next(old)
    if (!change) {
      file.remove()
      return { deleted: true }
    }
    const { bytes, offset = 0 } = change
    if (offset + bytes.length > READ_LIMIT) throw new Refusal('A file changed here is limited to 2 MiB')
    replaceContent(file.fd, bytes, { offset, old })
    const whole = Buffer.concat([old.subarray(0, offset), bytes])
    return { written: true, bytes: whole.length, sha256: sha256(whole) }
  } catch (error) {
    if (isNew) removeAgain(file)
    throw error
  }
}

function removeAgain(file: SharedFile) {
  try {
    file.remove()
  } catch {
    // Somebody else has it already.
  }
}

/** One at a time, each by a new look: where a link stands in the place of one that was just made, this ends. */
export function makeMissingFolders(look: () => Way) {
  const count = withWay(look, ({ missing }) => missing.length - 1)
  for (let made = 0; made < count; made += 1) withWay(look, ({ next }) => mkdirSync(next, { recursive: true }))
}

function bytesOf(field: string, text: string, encoding: SharedOperation['encoding'] = 'utf8'): Buffer {
  if (!text.isWellFormed()) throw new Refusal(`${field} holds half a character: give the text whole`)
  if (encoding === 'utf8') return Buffer.from(text)
  try {
    return Buffer.from(Uint8Array.fromBase64(text))
  } catch {
    throw new Refusal(`${field} is not valid base64`)
  }
}

function editedText(content: Buffer, old: string, text: string): Buffer {
  const before = content.toString()
  if (!Buffer.from(before).equals(content)) {
    throw new Refusal('edit_file changes text files only: read it and write it whole with write_file')
  }
  const at = before.indexOf(old)
  if (at < 0) {
    throw new Refusal('old_text was not found in the file: read it again and copy the passage exactly')
  }
  if (before.includes(old, at + 1)) {
    throw new Refusal('old_text occurs more than once: include more of the surrounding text')
  }
  return Buffer.from(before.slice(0, at) + text + before.slice(at + old.length))
}
