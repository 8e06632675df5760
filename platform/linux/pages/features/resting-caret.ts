import type { Feature, FeatureHost } from '../feature.ts'
import { beginInOwnWorld } from './own-world.ts'

/**
 * As in the desktop's own programs, a caret blinks until nobody has typed or clicked for a while. Each blink has the engine
 * draw: that takes more than all else that the app does while the person is away.
 */
export const restingCaret = ({ page }: FeatureHost): Feature => ({
  operations: {},
  prepare(session) {
    if (!page.options.driven) beginInOwnWorld(session, letRest)
  },
})

const letRest = /* js */ `
  // A window can go on with another document, which has a script of its own.
  const own = document
  const still = new CSSStyleSheet()
  still.replaceSync(':root { caret-animation: manual }')
  const isStill = () => own.adoptedStyleSheets.includes(still)
  let resting
  const wake = () => {
    clearTimeout(resting)
    resting = setTimeout(() => isStill() || own.adoptedStyleSheets.push(still), 10_000)
    if (isStill()) own.adoptedStyleSheets = own.adoptedStyleSheets.filter((sheet) => sheet !== still)
  }
  for (const kind of ['keydown', 'pointerdown', 'focus']) addEventListener(kind, wake, true)
  wake()
`
