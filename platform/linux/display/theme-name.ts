import x11 from 'x11'
import type { Display } from './display.ts'

/** The theme that the desktop's settings program names for all programs; undefined where none runs. */
export async function readThemeName(display: Display): Promise<string | undefined> {
  const { owner, settings } = await findSettings(display)
  const found = owner ? await display.property(owner, settings) : undefined
  const name = 'Net/ThemeName'
  const at = found?.indexOf(name) ?? -1
  if (!found || at < 0) return undefined
  // The name is filled up to whole words; then come the number of its last change, the text's length and the text.
  const length = at + Math.ceil(name.length / 4) * 4 + 4
  const bigEndian = found[0] === 1
  const size = bigEndian ? found.readUInt32BE(length) : found.readUInt32LE(length)
  return found.toString('utf8', length + 4, length + 4 + size)
}

/** Tells when that program has changed anything. */
export async function watchThemeName(display: Display, changed: () => void) {
  const { owner, settings } = await findSettings(display)
  if (!owner) return
  display.X.ChangeWindowAttributes(owner, { eventMask: x11.eventMask.PropertyChange })
  display.on(owner, ({ atom }) => atom === settings && changed())
}

async function findSettings({ X, ask, atom }: Display) {
  const [screen, settings] = await Promise.all([atom('_XSETTINGS_S0'), atom('_XSETTINGS_SETTINGS')])
  return { owner: await ask<number>((done) => X.GetSelectionOwner(screen, done)), settings }
}
