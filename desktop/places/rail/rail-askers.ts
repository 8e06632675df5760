import type { Sender } from '../../../platform/hub.ts'
import { type Guard, isLocalSender } from '../../pages/senders/local-origin.ts'
import type { PageClasses } from '../../pages/senders/page-classes.ts'

export type RailAskers = ReturnType<typeof createRailAskers>

/** Which pages may use the channels of the rail. */
export function createRailAskers({
  isRail,
  workspaceOnly,
  listsCircle,
}: {
  /** Whether the rail's own page asks. */
  isRail: (from: Sender) => boolean
  workspaceOnly: PageClasses['workspaceOnly']
  /** Whether this computer's own page lists the place of this circle, and shows its menu there. */
  listsCircle: (id: unknown) => boolean
}) {
  const only =
    (passes: (from: Sender, id: unknown) => boolean, where = "in this app's window"): Guard =>
    (channel, handler) => {
      const onScreen = workspaceOnly(handler)
      return (from, ...values) => {
        if (!passes(from, values[0])) throw new Error(`${channel} is only available ${where}`)
        return (isRail(from) ? handler : onScreen)(from, ...values)
      }
    }
  const showsMenu = (from: Sender, id: unknown) => isRail(from) || (isLocalSender(from) && listsCircle(id))

  return {
    isRail,
    /** The page of the place on screen too, whoever wrote it. */
    anyPage: only(() => true),
    /** The app's own pages. */
    ownPages: only((from) => isRail(from) || isLocalSender(from)),
    /** Whoever shows the menu of the circle that the first value names. */
    menus: only(showsMenu),
    colorMenus: only(showsMenu, "to the window's rail"),
  }
}

type Readers<Values extends readonly unknown[]> = { readonly [At in keyof Values]: (value: unknown) => Values[At] }

/** Reads each value that a page sent before the handler sees it. */
export const taking =
  <Values extends readonly unknown[]>(readers: readonly [...Readers<Values>], run: (...values: Values) => unknown) =>
  (_: Sender, ...given: unknown[]): unknown =>
    run(...(readers.map((read, at) => read(given[at])) as unknown as Values))

/** Anything but a text is the empty one: no record passes for the id that it prints as. */
export const text = (value: unknown): string => (typeof value === 'string' ? value : '')
