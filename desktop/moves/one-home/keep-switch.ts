import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import { awayIn, underWay } from './journal.ts'
import type { OneHomeCloud } from './needs.ts'
import type { OneHome } from './one-home.ts'

/** The switch "Keep this computer's bots on this computer", as pages show it. */
interface KeepHereState {
  readonly shown: boolean
  readonly on: boolean
  /** The bots live on My Cloud: turned on, it brings them home. */
  readonly moved: boolean
  /** They are on their way home, and can't turn back any more. */
  readonly coming: boolean
}

export function createKeepSwitch({
  home,
  cloud,
  dropChosen,
  callOffServer,
  t = englishText.t,
}: {
  readonly home: Pick<OneHome, 'journal' | 'keeps' | 'keep'>
  readonly cloud: () => OneHomeCloud | null
  /** Chosen bots on their way stay: everything moves as one again. */
  readonly dropChosen: () => void
  /** All are on their way to a server of the person's own, and stay as well. Answers whether they were. */
  readonly callOffServer: () => boolean
  readonly t?: NativeText
}) {
  function state(): KeepHereState {
    const [mine, journal, on] = [cloud(), home.journal(), home.keeps()]
    const isMine = mine !== null && mine.origin !== null && (!journal || journal.cloud.account === mine.account)
    return {
      // Whoever turned it on can turn it off again, whatever became of their Cloud.
      shown: isMine && (mine.moves || journal !== null || on),
      on,
      moved: awayIn(journal) && journal?.phase !== 'keeping',
      coming: underWay(journal),
    }
  }

  return {
    state,
    /** Fails while it can't be turned. What follows isn't waited for. */
    set(on: boolean): KeepHereState {
      const isCalledOff = on && callOffServer()
      if (on && !state().shown) {
        if (isCalledOff) return state()
        throw new Error(t('native.cloud.keepNoCloud'))
      }
      if (!on) dropChosen()
      void home.keep(on)
      return state()
    },
  }
}
