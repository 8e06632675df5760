import type { Display } from '../platform/linux/display/display.ts'

interface TestExtension {
  FakeInput(kind: number, detail: number, time: number, root: number, x: number, y: number): void
}
const [keyPress, keyRelease, buttonPress, buttonRelease, motion] = [2, 3, 4, 5, 6]

export const buttons = { left: 1, middle: 2, right: 3 } as const

export type Hands = Awaited<ReturnType<typeof createHands>>

/** The real pointer and keyboard, moved as if by the person. */
export async function createHands(display: Display) {
  const found = await display.extension<TestExtension>('xtest')
  if (!found) throw new Error('This display takes no input from programs.')
  const send = (kind: number, detail: number, x = 0, y = 0) => found.FakeInput(kind, detail, 0, 0, x, y)
  const key = (code: number, down: boolean) => send(down ? keyPress : keyRelease, code)

  return {
    key,
    tap(code: number) {
      key(code, true)
      key(code, false)
    },
    click(x: number, y: number, button: keyof typeof buttons, count: number) {
      send(motion, 0, Math.round(x), Math.round(y))
      for (let pressed = 0; pressed < count; pressed += 1) {
        send(buttonPress, buttons[button])
        send(buttonRelease, buttons[button])
      }
    },
  }
}
