import * as v from 'valibot'
import { listOf } from '../../cloud/clouds/forms.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import type { FirstChoice } from '../one-home/first-choice.ts'
import type { HomeHere, OneHomeCloud } from '../one-home/needs.ts'
import type { OneHome } from '../one-home/one-home.ts'
import { type LentTo, moveLending, shownFolder } from '../one-home/what-it-lends.ts'
import type { ChosenMoves } from './chosen-moves.ts'
import { ID } from './move-record.ts'

const ASKED_MAX = 500
const changesForm = cleaner(
  v.object({
    facts: v.looseObject({
      folder: lenient(v.string()),
      paths: v.fallback(v.optional(listOf(v.string(), 10_000), []), []),
    }),
  }),
)

export interface Lending {
  /** What this computer lends to My Cloud; null when that is nothing. */
  state(): Promise<{ readonly state: LentTo | null; readonly paused: boolean }>
  /** Asks the person, over the page, whether their Clouds may run commands here. */
  allowCommands(): Promise<boolean>
}

export interface ChoicePagesNeeds {
  readonly home: Pick<OneHome, 'keep' | 'keeps'>
  readonly chosen: Pick<ChosenMoves, 'start' | 'drop' | 'callOff' | 'ending' | 'moving' | 'retry' | 'view'>
  readonly firstChoice: FirstChoice
  /** Whether chosen bots may move now, by the table of moves. */
  readonly mayMove: () => boolean
  readonly cloud: () => OneHomeCloud | null
  readonly local: Pick<HomeHere, 'call'>
  /** Nothing while this computer lends nothing. */
  readonly lending?: Lending
  /** Bots on their way by themselves stay, too, where they can. */
  readonly cancelSingle?: () => void
  readonly userFolder: string | undefined
  readonly t?: NativeText
  readonly log: Log
}

/** What pages ask and do about which of this computer's bots move to My Cloud. */
export function createChoicePages({
  home,
  chosen,
  firstChoice,
  mayMove,
  cloud,
  local,
  lending,
  cancelSingle = () => {},
  userFolder,
  t = englishText.t,
  log,
}: ChoicePagesNeeds) {
  const state = () => ({ available: isAvailable(), moving: chosen.moving() })
  const lent = async () => (await lending?.state().catch(() => undefined)) ?? { state: null, paused: false }

  function isAvailable() {
    const mine = cloud()
    return mine !== null && mine.origin !== null && mine.moves && !mine.ended && mayMove()
  }

  /** Those of the ids that may move, by this computer's own word. */
  async function pick(ids: readonly string[]) {
    if (!isAvailable()) throw new Error(t('native.cloud.keepNoCloud'))
    const bots = (await firstChoice.bots()).filter(({ id }) => ids.includes(id))
    if (!bots.length) throw new Error(t('teamMove.refused.notABot'))
    const ending = bots.find(({ id }) => chosen.ending().includes(id))
    if (ending) throw new Error(t('native.placeMove.cancelling', { bot: ending.name, place: t('cloudSetup.myCloud') }))
    return bots
  }

  /** Why the person's Clouds may still run nothing here, if they were to be allowed. */
  async function allowCommands(): Promise<string | undefined> {
    if (!lending || (await lent()).state?.terminal) return undefined
    try {
      await lending.allowCommands()
      return undefined
    } catch (error) {
      const reason = reasonOf(error).slice(0, 300) || '?'
      log(`bot move: commands not lent (${reason})`)
      return reason
    }
  }

  return {
    state,
    choices: async () => ({ bots: await firstChoice.bots() }),
    /** What moving these bots changes for them; null when nobody can tell. */
    async changes(ids: readonly string[]) {
      const asked = ids.filter((id) => ID.test(id)).slice(0, ASKED_MAX)
      if (!asked.length) return null
      const answer = await local.call('GET', `/api/cloud-send/changes?bots=${asked.map(encodeURIComponent).join(',')}`)
      const read = answer.ok ? changesForm(answer.body) : undefined
      if (!read) return null
      const { paths, folder, ...facts } = read.facts
      return {
        facts: { ...facts, folder: folder ? shownFolder(folder, userFolder) : null },
        lending: moveLending({ ...(await lent()), folders: paths, home: userFolder }),
      }
    },
    /** These bots go, and the others stay for good. */
    async move(ids: readonly string[], { folder, commands }: { readonly folder: boolean; readonly commands: boolean }) {
      let bots = await pick(ids)
      const commandsError = commands ? await allowCommands() : undefined
      // The person may have left that question open for an hour.
      if (commands) bots = await pick(ids)
      // First: from the moment that the choice counts as made, nothing keeps all of them from moving but this.
      const kept = home.keep(true)
      firstChoice.answer()
      await kept
      // Everything moves after all: that was the person's last word.
      if (!home.keeps()) return state()
      chosen.start(bots, { keepFolders: folder, ...(commandsError !== undefined && { commandsError }) })
      return state()
    },
    /** All bots go together. Also when that can't begin now, nothing else is on its way any more. */
    moveEverything() {
      firstChoice.answer()
      chosen.drop().catch((error) => log(`bot move: ${reasonOf(error)}`))
      cancelSingle()
      void home.keep(false)
      return state()
    },
    callOff: () => ({ cancelled: chosen.callOff() }),
    retry() {
      chosen.retry().catch((error) => log(`bot move: ${reasonOf(error)}`))
      return chosen.view()
    },
  }
}
