import type { XEvent } from 'x11'
import type { Off } from '../../events.ts'
import type { Display } from './display.ts'

export interface InputExtension {
  readonly AllDevices: number
  readonly AllMasterDevices: number
  readonly xi2: object | null
  XISelectEvents(window: number, mask: { deviceId: number; mask: readonly string[] }): void
}

const lastButton = 3

/**
 * Tells of each press of a mouse button or finger, in whatever window of whatever app. It only watches: nobody's click
 * waits for this process, which a grabbed button would do on the whole desktop.
 */
export async function watchPresses({ display }: { display: Display }): Promise<(run: () => void) => Off> {
  const input = await display.extension<InputExtension>('xinput')
  if (input?.xi2) {
    const mask = ['RawButtonPress', 'RawTouchBegin']
    input.XISelectEvents(display.root, { deviceId: input.AllMasterDevices, mask })
  }
  return (run) =>
    display.onAny((event) => {
      if (isPress(event)) run()
    })
}

/** Further buttons are the wheel. */
function isPress({ name, detail }: XEvent): boolean {
  return name === 'XIRawTouchBegin' || (name === 'XIRawButtonPress' && detail <= lastButton)
}
