import { action, choice, group } from '../shared/controls.js'
import { saved } from '../shared/new-workspace.js'
import { chosen, SWATCHES } from '../shared/swatches.js'

/** What the person may change about the place on screen; nothing where the color isn't theirs. */
export async function placeColor({ workspaces }) {
  const look = await workspaces.look()
  return (
    look?.change &&
    group(
      undefined,
      undefined,
      choice('Color of this place', {
        about: 'It marks the place wherever your places are listed.',
        options: SWATCHES,
        value: look.swatch ?? 'slate',
        change: (swatch) => workspaces.color(chosen(swatch)).then(saved),
      }),
    )
  )
}

export const toOthers = ({ workspaces }) => action('Go to another place', 'Choose…', () => workspaces.menu())
