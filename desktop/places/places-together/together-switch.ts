import { type ArrangedBot, parseArrangement, withMoved } from './arrangement.ts'
import type { PlaceKey } from './listed-bots.ts'
import {
  choiceIn,
  EMPTY,
  entryOf,
  readTogether,
  type TogetherDocument,
  type TogetherFile,
  type TogetherRead,
  withEntry,
} from './together-file.ts'

export type TogetherSwitch = ReturnType<typeof createTogetherSwitch>

/**
 * Whether the person's places are used together, for each account by itself. A choice is the person's for good. Until
 * they make one it is off, and on from the moment that this computer's page has told them so.
 */
export function createTogetherSwitch({
  file,
  account,
  offered,
  now,
}: {
  file: TogetherFile
  /** The id of the one that is signed in. */
  account: () => string | undefined
  /** There is a My Cloud, and a workspace here that joins it. */
  offered: () => boolean
  now: () => number
}) {
  let held: TogetherRead | undefined
  function document(): TogetherRead {
    const read = held ?? readTogether(file.read)
    // A file that is busy may be free a moment later.
    if (read.mark !== 'unreadable') held = read
    return read
  }

  function change(fields: Partial<TogetherDocument>, { kept, mark } = document()) {
    if (mark) throw new Error("The switch's file is not one this app can change.")
    const next = { ...kept, ...fields }
    file.write(next)
    held = { kept: next }
  }

  const untouchable = () => document().mark !== undefined
  const choice = () => (untouchable() ? false : choiceIn(document().kept, account()))
  const stamped = (stamps: 'noticed' | 'done') => {
    const at = entryOf(document().kept[stamps], account())
    return Number.isFinite(at) && Number(at) > 0
  }
  /** Read once: a page asks for it with every change of the list. */
  let laid = { from: undefined as unknown, bots: [] as readonly ArrangedBot[] }
  function arranged() {
    const from = entryOf(document().kept.arranged, account())
    if (from !== laid.from) laid = { from, bots: parseArrangement(from) }
    return laid.bots
  }

  const on = () => choice() ?? stamped('noticed')

  return {
    /** Nothing may be written to the file. */
    untouchable,
    offered,
    /** What the person chose; nothing while they never did. */
    choice,
    on,
    /** On, with places to use together. */
    active: () => on() && offered(),
    /** This computer's page still has to tell the person that it is on, until they close what tells them. */
    noticeDue: () => offered() && choice() === undefined && !stamped('done'),

    /** With `repair`, a file that holds no JSON gives way to a new one and is kept under another name. */
    turn(on: boolean, { repair = false } = {}) {
      const found = document()
      const isRepaired = repair && found.mark === 'corrupt'
      if (isRepaired) file.backup()
      const from = isRepaired ? { kept: EMPTY } : found
      change({ on, choices: withEntry(from.kept.choices, account(), on) }, from)
    },

    /** The first showing counts. */
    noticed(id: string) {
      if (!stamped('noticed')) change({ noticed: withEntry(document().kept.noticed, id, now()) })
    },
    closed: (id: string) => change({ done: withEntry(document().kept.done, id, now()) }),

    isOff: (place: string) => entryOf(document().kept.places, place) === false,
    turnPlace(place: PlaceKey, on: boolean) {
      const places = withEntry(document().kept.places, place, false)
      const { [place]: _, ...others } = places
      change({ places: on ? others : places })
    },

    arranged,
    /** Answers false when the bots stand so already. */
    arrange(id: string, moved: readonly ArrangedBot[]): boolean {
      const stored = arranged()
      const next = withMoved(stored, moved)
      if (next === stored) return false
      change({ arranged: withEntry(document().kept.arranged, id, next) })
      return true
    },
  }
}
