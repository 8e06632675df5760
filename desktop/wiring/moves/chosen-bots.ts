import { homedir } from 'node:os'
import { reasonOf } from '../../ground/steps.ts'
import { createChoicePages, type Lending } from '../../moves/bot-moves/choice-pages.ts'
import { type ChosenMovesNeeds, createChosenMoves } from '../../moves/bot-moves/chosen-moves.ts'
import type { FirstChoice } from '../../moves/one-home/first-choice.ts'
import { createKeepSwitch } from '../../moves/one-home/keep-switch.ts'
import type { OneHome } from '../../moves/one-home/one-home.ts'
import type { Ground } from '../ground.ts'
import type { openMoveTable } from './move-table.ts'

interface Needs extends Pick<Ground, 't'>, Omit<ChosenMovesNeeds, 'elsewhere'> {
  readonly home: OneHome
  readonly table: ReturnType<typeof openMoveTable>
  readonly firstChoice: FirstChoice
  readonly cancelSingle: () => void
  readonly callOffServer: () => boolean
  readonly lending: Lending
  /** The bots here are on the My Cloud of an account that waits. */
  readonly isAnothers: () => boolean
}

/** Which of this computer's bots go to live on My Cloud, and the switch that keeps all others here. */
export function wireChosenBots({ home, table, firstChoice, cancelSingle, isAnothers, lending, t, ...needs }: Needs) {
  const { cloud, local, callOffServer, log } = needs
  const chosen = createChosenMoves({ ...needs, elsewhere: (bot) => table.elsewhere('chosen', bot) })
  const dropChosen = () => void chosen.drop().catch((error) => log(`bot move: ${reasonOf(error)}`))
  return {
    chosen,
    keepSwitch: createKeepSwitch({ home, cloud, dropChosen, callOffServer, t }),
    choice: createChoicePages({
      home,
      chosen,
      firstChoice,
      cancelSingle,
      mayMove: () => table.waitsFor('chosen') === undefined && !isAnothers(),
      cloud,
      local,
      lending,
      userFolder: homedir(),
      t,
      log,
    }),
  }
}
