import { execFile } from 'node:child_process'
import { writeFile } from 'node:fs/promises'

const runToItsEnd = (program: string, args: readonly string[]) =>
  new Promise<void>((done) => void execFile(program, args, () => done()))

/** Marks a file as a browser marks a download, so that Windows and macOS warn before it is opened. Never fails. */
export function createDownloadMarker({
  platform = process.platform,
  run = runToItsEnd,
  write = writeFile,
  now = Date.now,
}: {
  platform?: NodeJS.Platform
  run?: (program: string, args: readonly string[]) => Promise<unknown>
  write?: (path: string, text: string) => Promise<unknown>
  now?: () => number
} = {}) {
  return async (file: string): Promise<void> => {
    try {
      if (platform === 'win32')
        await write(`${file}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\nHostUrl=about:internet\r\n')
      if (platform === 'darwin') {
        const mark = `0081;${Math.floor(now() / 1_000).toString(16)};Marlzelk;`
        await run('/usr/bin/xattr', ['-w', 'com.apple.quarantine', mark, file])
      }
    } catch {
      // Not every disk can keep it.
    }
  }
}
