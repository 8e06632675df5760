import type { Display } from '../display/display.ts'
import type { InputExtension } from '../display/presses.ts'
import { readKeyboard } from './menu-keys.ts'

/**
 * Hears the keys that open the app's menu without any page's help: no page that hangs, or keeps its keys to itself, can
 * hold the person. Alt counts when it is pressed and released alone. Nothing is heard while another app has the
 * keyboard, and nobody's keys wait for this process.
 */
export function watchOpeningKeys({
  display,
  busy,
  run,
}: {
  display: Display
  /** The keys belong to a menu that is open. */
  busy: () => boolean
  run: (key: 'Alt' | 'F10') => void
}) {
  const { root, extension, onAny } = display
  const input = extension<InputExtension>('xinput')
  let nameOf: Awaited<ReturnType<typeof readKeyboard>> = () => undefined
  const held = new Set<number>()
  let listening = false
  /** The Alt key that is down while nothing else happens. */
  let alone: number | undefined

  readKeyboard(display).then((read) => {
    nameOf = read
  })
  onAny(({ name, detail: code }) => {
    if (!listening) return
    if (name === 'XIRawButtonPress') alone = undefined
    if (name === 'XIRawKeyRelease') {
      held.delete(code)
      if (alone === code) run('Alt')
      alone = undefined
    }
    // Each key is told of twice: by its own keyboard, and by the one that stands for all.
    if (name !== 'XIRawKeyPress' || held.has(code)) return
    held.add(code)
    alone = undefined
    if (held.size > 1 || busy()) return
    const key = nameOf(code)
    if (key === 'Alt') alone = code
    if (key === 'F10') run('F10')
  })

  return async (on: boolean) => {
    listening = on
    held.clear()
    alone = undefined
    const found = await input
    if (!found?.xi2) return
    const mask = listening ? ['RawKeyPress', 'RawKeyRelease'] : []
    // Presses of mouse buttons are watched at all master devices, and one selection would replace the other.
    found.XISelectEvents(root, { deviceId: found.AllDevices, mask })
  }
}
