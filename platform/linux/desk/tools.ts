import { randomUUID } from 'node:crypto'
import type { Page } from '../../pages.ts'
import type { Display } from '../display/display.ts'
import { createNativeWindow } from '../display/native-window.ts'
import type { Surfaces } from '../display/surface.ts'
import type { WindowManager } from '../display/window-manager.ts'
import type { Engine } from '../engine/engine.ts'
import type { EnginePage } from '../pages/engine-page.ts'

export interface ToolsNeeds {
  readonly engine: Pick<Engine, 'root'>
  readonly surfaces: Surfaces
  readonly display: Display
  readonly manager: WindowManager
}

/** Opens the engine's developer tools for a page in a window of their own, or closes them. */
export function createToolsToggle({ engine, surfaces, display, manager }: ToolsNeeds): (page: Page) => Promise<void> {
  return async (page) => {
    const root = await engine.root()
    const inspected = { targetId: await targetOf(page as EnginePage) }
    const { targetId: open } = await root.send('Target.getDevToolsTarget', inspected)
    if (open) return void root.send('Target.closeTarget', { targetId: open })

    const { targetId } = await root.send('Target.openDevTools', inspected)
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true })
    const session = root.below(sessionId)
    const tag = `tools-${randomUUID()}`
    // While they start, the tools go on giving themselves titles of their own.
    const expression = `document.title = '${tag}'`
    const naming = setInterval(() => session.send('Runtime.evaluate', { expression }), 100).unref()
    session.onEnd(() => clearInterval(naming))
    const surface = await surfaces.claim(tag)
    clearInterval(naming)

    const box = { width: 1000, height: 700 }
    const window = createNativeWindow({ display, manager, options: { title: `${page.title()} – tools`, box } })
    surface.attach(window.id, { x: 0, y: 0, ...box })
    surface.onChosen(surface.takeKeyboard)
    window.on('size', (size) => surface.place({ x: 0, y: 0, ...size }))
    window.on('keyboard', surface.takeKeyboard)
    window.on('close-asked', () => root.send('Target.closeTarget', { targetId }))
    session.onEnd(window.destroy)
    window.show()
  }
}

const targetOf = (page: EnginePage) =>
  new Promise<string>((settle) => {
    const off = page.onBody(({ target }) => {
      settle(target)
      queueMicrotask(() => off())
    })
  })
