import { oneLine } from '../../ground/saved-places/cleaning.ts'
import type { NativeWords } from '../../ground/words/native-text.ts'

/** How many bots a line names before it counts the others. */
const SHOWN = 2
const MAX_BOT_NAME = 40

/** Says which side has which bots, once the person has My Cloud beside this computer. */
export function placesLine(
  { cloud, onCloud, localBots }: { cloud: string; onCloud: boolean; localBots: readonly string[] },
  words: Pick<NativeWords, 't' | 'listFormat'>,
): string {
  const { t } = words
  const names = botList(localBots, words)
  if (onCloud) return names ? t('native.places.cloudWith', { cloud, names }) : t('native.places.cloudNone', { cloud })
  return names ? t('native.places.hereWith', { cloud, names }) : t('native.places.hereNone', { cloud })
}

function botList(bots: readonly string[], { t, listFormat }: Pick<NativeWords, 't' | 'listFormat'>): string {
  const names = bots.map((bot) => [...oneLine(bot)].slice(0, MAX_BOT_NAME).join('')).filter(Boolean)
  // "And 1 more" would take the room of the name itself.
  if (names.length <= SHOWN + 1) return listFormat(names)
  const first = names.slice(0, SHOWN).join(', ')
  return t('native.switcher.andMore', { names: first, count: names.length - SHOWN })
}
