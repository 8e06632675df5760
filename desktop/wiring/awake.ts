import { jsonFile } from '../ground/json-file.ts'
import { ask } from '../ground/requests.ts'
import { answerRows } from '../pages/senders/channel-rows.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import { createAlwaysOnHome, type Unattended } from '../presence/awake/always-on-home.ts'
import { createAwakeHold } from '../presence/awake/awake-hold.ts'
import { isReachable, type PhoneLink } from '../presence/awake/reachable.ts'
import { createRoutineWake } from '../presence/awake/routine-wake.ts'
import type { Everywhere } from './everywhere.ts'
import type { wireLending } from './lending.ts'
import type { wireNative } from './native.ts'

const ANSWER_MS = 5_000

/** What keeps this computer from falling asleep: its routines, phones that reach it, and being an always-on home. */
export function wireAwake({
  shell: { hub, power },
  path,
  launch,
  server,
  native,
  lending,
  updates,
  menuChanged,
  log,
}: Everywhere & {
  native: Pick<ReturnType<typeof wireNative>, 'loginItem'>
  lending: Pick<ReturnType<typeof wireLending>, 'lendsAnything'>
  /** How a new version of this app comes with nobody at the computer. */
  updates: () => Unattended
  /** Its "Open at login" may be on now, or off. */
  menuChanged: () => void
}) {
  const holdFor = (owner: string) => createAwakeHold({ owner, keepAwake: power.keepAwake, log })
  const routines = createRoutineWake({
    file: path('routine-wake.json'),
    async askServer() {
      if (!server.ready || launch.quitting) return undefined
      // As anybody may: no owner's header goes along.
      const answer = await ask(`http://127.0.0.1:${server.port}/api/routines/wake`, {
        fetch,
        signal: AbortSignal.timeout(ANSWER_MS),
      })
      return answer.outcome === 'answer' && answer.ok ? answer.json : undefined
    },
    power,
    hold: holdFor('routines'),
  })
  const home = createAlwaysOnHome({
    file: jsonFile(path('always-on-home.json')),
    loginItem: native.loginItem,
    power,
    hold: holdFor('the always-on home'),
    isLending: lending.lendsAnything,
    updates,
    log,
  })
  const phones = holdFor('phones')
  /** How the phone link and the tailnet share stand now. Whoever makes either tells it with each change. */
  function phoneLinkChanged(link?: PhoneLink, share?: { readonly on?: boolean }) {
    const isWanted = !launch.quitting && link?.keepAwake === true && isReachable(link, share)
    phones.follow(isWanted, `phone link: ${isWanted ? 'requested an' : 'released the'} awake hold`)
  }
  const channels: Readonly<Record<string, (given: unknown) => unknown>> = {
    'routines:wake-state': routines.look,
    'routines:keep-awake': (on) => routines.choose(Boolean(on)),
    'always-on-home:state': home.state,
    async 'always-on-home:set'(on) {
      const state = await home.set(on === true)
      menuChanged()
      return state
    },
  }
  answerRows(
    hub,
    Object.entries(channels).map(([channel, answer]) => ({
      channel,
      guard: localOnly,
      answer: (_, given) => answer(given),
    })),
  )

  let hasBegun = false

  return {
    isAlwaysOn: home.on,
    /** Once the first window is there, which would wait for the first question to the server. */
    start() {
      hasBegun = true
      void home.start()
      if (server.ready) routines.start()
    },
    serverReady() {
      if (hasBegun) routines.start()
    },
    serverGone: routines.stop,
    phoneLinkChanged,
    close() {
      phoneLinkChanged()
      routines.stop()
      home.stop()
    },
  }
}
