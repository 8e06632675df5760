import { wait } from '../../ground/clock.ts'
import { words } from './answers.ts'
import { deliverInbox } from './deliver-inbox.ts'
import type { HomeMirrorNeeds } from './needs.ts'

const RETRY_MS = 5_000
/** A Cloud that answers at once with nothing would be asked without end. */
const HELD_AT_LEAST_MS = 1_000

/**
 * Hands this computer's bots what is written on My Cloud's page, as soon as it is written, for as long as they run here.
 * Answers what begins it, unless it goes on already.
 */
export function createDelivery({
  session,
  local,
  state,
  clock,
  startWatch,
  log,
  holder: holderNow,
  isOn,
  delivered: tell,
}: Pick<HomeMirrorNeeds, 'session' | 'local' | 'state' | 'clock' | 'startWatch' | 'log'> & {
  readonly holder: () => string | undefined
  readonly isOn: () => boolean
  /** The bots' answers are to go there soon. */
  readonly delivered: () => void
}) {
  let isUnderWay = false
  let hasFailed = false

  return () => {
    if (isUnderWay) return
    isUnderWay = true
    void goOn().finally(() => {
      isUnderWay = false
    })
  }

  async function goOn() {
    while (isOn()) {
      const pause = await deliver().catch((error) => {
        if (!hasFailed) log(`home mirror: what was written on My Cloud could not be brought yet (${words(error)})`)
        hasFailed = true
        return true
      })
      if (pause === 'not ours') return
      if (pause) await wait(clock, RETRY_MS)
    }
  }

  /** Answers whether the next look has to wait. */
  async function deliver(): Promise<boolean | 'not ours'> {
    const holder = holderNow()
    if (holder === undefined) return 'not ours'
    const asked = startWatch()
    const there = await session()
    const { held, delivered, waiting } = await deliverInbox({
      session: there,
      local,
      late: state.late(there.origin),
      holder,
      wait: true,
      isOn,
      log,
    })
    hasFailed = false
    if (!held) return 'not ours'
    if (delivered) {
      log(`home mirror: ${delivered} written on My Cloud went to this computer's bots`)
      tell()
    }
    return waiting > 0 || (!delivered && asked() < HELD_AT_LEAST_MS)
  }
}
