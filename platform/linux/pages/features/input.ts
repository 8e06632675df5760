import type { InputReport } from '../../../pages.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { createEachSession } from './each-session.ts'
import { runInOwnWorld } from './own-world.ts'

/** Reports what the person does to the page, from the moment somebody listens. */
export const input = ({ page, events }: FeatureHost): Feature => {
  const reports = createEachSession((session) =>
    runInOwnWorld(session, 'input', watching, (message) => {
      const { type, x, y } = message as InputReport
      const zoom = page.zoom()
      events.emit('input', { type, x: x / zoom, y: y / zoom })
    }),
  )
  events.whenHeard('input', () => {
    // The engine makes no difference between a person and a program.
    if (page.options.driven)
      page.onBody(({ surface }) => surface.onInput((type) => events.emit('input', { type, x: 0, y: 0 })))
    else reports.want()
  })
  return { operations: {}, prepare: reports.add }
}

// A frame doesn't know where it stands in its page, but a point on the screen means the same to all. An editing
// command comes with a key press that has no key.
const watching = /* js */ `
const kinds = {
  keydown: 'keyDown', keyup: 'keyUp',
  mousedown: 'mouseDown', mouseup: 'mouseUp', mousemove: 'mouseMove', wheel: 'wheel',
}
for (const kind in kinds)
  addEventListener(kind, (event) => {
    if (!event.isTrusted || event.key === '') return
    const { screenX: x = screenX, screenY: y = screenY } = event
    tell({ type: kinds[kind], x: x - screenX, y: y - screenY })
  }, { capture: true, passive: true })`
