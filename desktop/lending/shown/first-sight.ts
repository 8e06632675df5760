import type { Desk, Note } from '../../../platform/desk.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'

/** At login, the panel can come after the app. */
const PANEL_MS = 10_000

/** Sees to it that no computer is lent without a sign of it: many desktops show no tray, and the app can start out of sight. */
export function createFirstSight({
  desk,
  isTraySeen,
  isHidden,
  windowMade,
  showApp,
  clock = realClock,
}: {
  readonly desk: Pick<Desk, 'showsNotes' | 'note'>
  readonly isTraySeen: () => Promise<boolean>
  /** The app has had no window in this launch. */
  readonly isHidden: () => boolean
  /** Settles at its first. */
  readonly windowMade: Promise<unknown>
  readonly showApp: () => unknown
  readonly clock?: Clock
}) {
  const inTray = lookTwice()
  /** A note that nobody keeps hears no click. */
  const notes: Note[] = []
  let line: string | undefined
  let isTold = false

  async function lookTwice() {
    if (await isTraySeen()) return true
    await wait(clock, PANEL_MS)
    return isTraySeen()
  }

  return {
    /** Settles once the person can find out. */
    async possible(): Promise<void> {
      if (!isHidden() || (await inTray) || (await desk.showsNotes())) return
      await windowMade
    },
    /**
     * Who may use this computer now, in words; nothing while nobody may. Where the tray doesn't say so, a note does, once
     * in a launch.
     */
    async tell(next: string | undefined): Promise<void> {
      line = next
      if (!line || isTold) return
      isTold = true
      // Meanwhile more places join.
      if ((await inTray) || !line) return
      const note = await desk.note({ title: line, body: '' })
      note?.on('click', showApp)
      if (note) notes.push(note)
    },
  }
}
