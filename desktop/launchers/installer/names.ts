import { createHash } from 'node:crypto'

/** The desktop app's own, by which macOS finds it. */
const HOST_BUNDLE_ID = 'com.marlzelk.app'
const MOST_LETTERS = 64
const MOST_BYTES = 180
const MOST_OF_A_NAME = 99
/** Windows has devices by these names, whatever stands behind a dot. */
const DEVICE = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9¹²³])$/i

const letters = new Intl.Segmenter('en', { granularity: 'grapheme' })

/** An app's name as a file's on every system: on one line, with no sign that leads elsewhere or can't be seen. */
export function launcherName(name: unknown): string {
  const line = (typeof name === 'string' ? name : '')
    .normalize('NFC')
    .replace(/[\t-\r\u0085\u2028\u2029]/g, ' ')
    .replace(/[\p{Cc}\p{Cf}]/gu, '')
    .replace(/[\\/:*?"<>|]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^[. ]+/, '')
  const short = shortened(line).replace(/[. ]+$/, '')
  const [first = ''] = short.split('.')
  const device = first.trimEnd()
  return (DEVICE.test(device) ? `${device}_${short.slice(first.length)}` : short) || 'App'
}

function shortened(name: string): string {
  let short = ''
  let count = 0
  for (const { segment } of letters.segment(name)) {
    count += 1
    if (count > MOST_LETTERS || Buffer.byteLength(short + segment) > MOST_BYTES) break
    short += segment
  }
  return short
}

/** Two names that some system takes for the same have the same one. */
export const nameKey = (name: string) => name.normalize('NFD').toLocaleLowerCase('en-US')

/** "Notes", "Notes 2" and so on, asked for one after the other; none when all are taken. */
export async function firstFreeName(
  base: string,
  isFree: (name: string) => boolean | Promise<boolean>,
): Promise<string | undefined> {
  for (let count = 1; count <= MOST_OF_A_NAME; count += 1) {
    const name = count === 1 ? base : `${base} ${count}`
    if (await isFree(name)) return name
  }
  return undefined
}

/** Names one saved app in ids and files, the same on every computer. */
export const appKey = (id: string) =>
  createHash('sha256').update(`marlzelk local app\n${id}`).digest('hex').slice(0, 16)

const isBundleId = (id: unknown): id is string =>
  typeof id === 'string' && id.length <= 155 && /^[A-Za-z0-9]([A-Za-z0-9-]|\.(?!\.))*$/.test(id)

/** What can't be one, and would end up in a script, is never taken. */
export const hostBundle = (id: unknown) => (isBundleId(id) ? id : HOST_BUNDLE_ID)

export const launcherBundleId = (id: string, host?: string) => `${hostBundle(host)}.localapp.${appKey(id)}`

/** Windows groups a taskbar's buttons by it. */
export const windowsAppUserModelId = (id: string) => launcherBundleId(id)
