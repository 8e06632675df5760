import type { XEvent } from 'x11'
import type { Off } from '../../events.ts'
import type { Display } from './display.ts'

export interface InputExtension {
  readonly AllDevices: number
  readonly AllMasterDevices: number
  readonly xi2: object | null
  XISelectEvents(window: number, mask: { deviceId: number; mask: readonly string[] }): void
}

const rightButton = 3
const lastButton = rightButton

/**
 * Tells of each press of a mouse button or finger, in whatever window of whatever app. It only watches: nobody's click
 * waits for this process, which a grabbed button would do on the whole desktop. The right button is the left one for
 * whoever has them the other way round.
 */
export async function watchPresses({ display }: { display: Display }): Promise<{
  onPress(run: (right: boolean) => void): Off
  /** Tells of each turn of the wheel. */
  onTurn(run: () => void): Off
  /** Has the display tell of the keys that the person gives this window, and of no others. */
  followKeys(window: number): void
}> {
  const input = await display.extension<InputExtension>('xinput')
  if (input?.xi2) {
    const mask = ['RawButtonPress', 'RawTouchBegin']
    input.XISelectEvents(display.root, { deviceId: input.AllMasterDevices, mask })
  }
  return {
    onPress: (run) =>
      display.onAny((event) => {
        if (!isPress(event)) return
        display.X.GetPointerMapping((_, buttons) => {
          run(event.name === 'XIRawButtonPress' && buttons?.[event.detail - 1] === rightButton)
          return true
        })
      }),
    onTurn: (run) =>
      display.onAny(({ name, detail }) => {
        if (name === 'XIRawButtonPress' && detail > lastButton) run()
      }),
    followKeys(window) {
      if (input?.xi2) input.XISelectEvents(window, { deviceId: input.AllMasterDevices, mask: ['KeyPress'] })
    },
  }
}

/** Further buttons are the wheel. */
function isPress({ name, detail }: XEvent): boolean {
  return name === 'XIRawTouchBegin' || (name === 'XIRawButtonPress' && detail <= lastButton)
}
