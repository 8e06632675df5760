import { createReadStream, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../desktop/ground/json-file.ts'
import { noRoom } from '../no-room.ts'

export interface FileNeeds {
  readonly dataDir: string
  newId(): string
  diskFull(): boolean
}

/** `<name>.<ext>`, and never a way out of the folder. */
const NAME = /^[A-Za-z0-9-]{1,80}\.[A-Za-z0-9]{1,10}$/

/** Longer ones are read as they are sent: another place can bring one that is longer than there is memory. */
const AT_ONCE = 16 * 2 ** 20

/** Pictures and files that people put beside a message. */
export function createAttachments({ dataDir, newId, diskFull }: FileNeeds) {
  const folder = join(dataDir, 'attachments')
  const pathOf = (name: string) => (NAME.test(name) ? join(folder, name) : undefined)

  const attachments = {
    /** Answers the name that it is kept under. */
    save(bytes: Uint8Array, ending: string, name = `${newId()}.${ending}`): string {
      const path = pathOf(name)
      if (!path) throw new Error(`no name for an attachment: ${name}`)
      if (diskFull()) throw noRoom()
      replaceFile(path, bytes)
      return name
    },
    read(name: string): Buffer | undefined {
      const path = pathOf(name)
      try {
        return path ? readFileSync(path) : undefined
      } catch {
        return undefined
      }
    },
    /** As it is sent to whoever looks at it. */
    shown: (name: string) =>
      (attachments.size(name) ?? 0) > AT_ONCE ? createReadStream(pathOf(name) ?? '') : attachments.read(name),
    /** In bytes; undefined where there is no such attachment, or a bad disk has lost it. */
    size(name: string): number | undefined {
      try {
        return statSync(pathOf(name) ?? '').size
      } catch {
        return undefined
      }
    },
  }
  return attachments
}
