import type { Sender } from '../../../platform/hub.ts'
import { type Guard, guard } from '../../pages/senders/local-origin.ts'

/** This computer's own page, My Cloud's own page, or the page of the saved place on screen. */
export type PageKind = 'local' | 'cloud' | 'server'
/** Says which of the window's pages asks; none for any other page. May fail for a page that is gone. */
export type PageKindOf = (from: Sender) => PageKind | undefined

/** For the channels that some of the window's pages may call. */
export const onlyPages =
  (kindOf: PageKindOf, ...kinds: readonly PageKind[]): Guard =>
  (channel, handler) =>
    guard(
      (from) => kinds.includes(kindOrNone(kindOf, from) as PageKind),
      `${channel} is only available in this app's window`,
      handler,
    )

export function kindOrNone(kindOf: PageKindOf, from: Sender): PageKind | undefined {
  try {
    return kindOf(from)
  } catch {
    return undefined // The page is gone.
  }
}
