import { TRY_LATER } from './controls.js'
import { chosen, color } from './swatches.js'

/** What a workspace on this computer is for. */
export const ABOUT = 'It has bots and conversations of its own, as for work and for home.'
export const asked = { name: 'Name', color: color() }

/** Makes one, which then opens by itself: a bot at work here can take minutes. */
export async function makeWorkspace({ workspaces }, { name, color }) {
  saved(await workspaces.local.create(name, chosen(color)))
  return 'It is made, and opens once no bot here is at work.'
}

const NOT_SAVED = {
  name: 'A name has letters or digits.',
  taken: 'Another workspace has this name.',
  refused: 'That can’t be changed now.',
}
/** What came of a change, where it isn't plain to see. */
export function saved({ outcome }) {
  if (['saved', 'removed', 'gone', 'made'].includes(outcome)) return ''
  throw new Error(NOT_SAVED[outcome] ?? TRY_LATER)
}
