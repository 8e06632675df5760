import type { Picture } from '../../../platform/pictures.ts'
import type { NativeWords } from '../../ground/words/native-text.ts'
import type { CloudOffers } from './cloud-offers.ts'
import type { RunMenuAction } from './menu-action.ts'

export type CloudMenuSource = 'app_menu' | 'app_howto'
export type CloudMenu = ReturnType<typeof createCloudMenu>

/** What the menus of places say of My Cloud, and their way to another Cloud. */
export function createCloudMenu({
  offers,
  savedCloud,
  statusLine,
  iconFor,
  addCloud,
  run,
  words,
}: {
  offers: Pick<CloudOffers, 'allowed'>
  /** The saved place that is My Cloud. */
  savedCloud: () => { readonly id: string } | undefined
  /** How My Cloud stands, such as "Always on". */
  statusLine: (date: (at: number) => string) => string | null | undefined
  /** A dot in a place's colour. */
  iconFor: (colour: string) => Picture | undefined
  addCloud: (source: CloudMenuSource) => unknown
  run: RunMenuAction
  words: Pick<NativeWords, 'intlTag'>
}) {
  const shortDate = (at: number) =>
    new Intl.DateTimeFormat(words.intlTag(), { day: 'numeric', month: 'short' }).format(at)

  return (source: CloudMenuSource = 'app_menu') => {
    const cloud = savedCloud()
    const line = cloud && statusLine(shortDate)
    return {
      sublabels: (cloud && line ? { [cloud.id]: line } : {}) as Readonly<Record<string, string>>,
      iconFor,
      onAddCloud: offers.allowed() ? () => void run(() => addCloud(source)) : undefined,
    }
  }
}
