import * as v from 'valibot'
import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { wait } from '../../ground/clock.ts'
import { cleaner, isRecord, lenient } from '../../ground/forms.ts'
import type { SendFailure } from '../cloud-send/outcome.ts'
import { sessionHere, words } from './answers.ts'
import { createDelivery } from './delivery.ts'
import { createFormerClouds } from './former-clouds.ts'
import { sayLastWords } from './last-words.ts'
import { createLease, othersTurn, whyNot } from './lease.ts'
import { createLeftThere } from './left-there.ts'
import type { HomeMirrorNeeds, MirroredCloud } from './needs.ts'
import { answersMeanwhile, dueTimes, type Look, type Mirror, PASS } from './pass.ts'
import { createTurn, type Routines } from './turn.ts'
import type { Mirrors } from './who-mirrors.ts'

const TICK_MS = 15_000
const IDLE_MS = 60_000
const SETTLING_MS = 3_000
const BEAT_MS = 15_000
/** This computer's server is near: it answers soon or not at all. */
const HERE_MS = 5_000
/** After a sleep or a sign-out that was announced and never came. */
const PAUSE_MS = 60_000
/** A sign-out waits so long for My Cloud, half of it for a pass that is under way. */
const LEAVE_MS = 10_000
/** A change of account waits so long for the service. */
const ASK_MS = 2_500
const LEAVE_AGAIN_MS = 2_000
const HERE = '/api/home-lease/here'
const NEVER = () => Number.POSITIVE_INFINITY
const OLD = "My Cloud can't be reached; this computer waits until it can"

const isUndecided = (mirrors: Mirrors) => mirrors === 'wait' || mirrors === 'answers'

const here = cleaner(
  v.object({
    state: v.picklist(['off', 'waiting', 'running']),
    answers: lenient(v.boolean()),
    routines: v.fallback(v.custom<Routines>(isRecord), {}),
  }),
)

/**
 * Shares the person's bots with My Cloud: they run here while the app is open, and there while it is closed. Both know
 * the same conversations, and at no moment do both run the bots.
 */
export function createHomeMirror(needs: HomeMirrorNeeds) {
  const { clock, startWatch, log, state } = needs
  let closed = false
  let holder: string | undefined
  let name = ''
  /** By this pass, and by the last one that had anything to note: the log doesn't repeat what stays the same. */
  let noted: readonly string[] = []
  let notedBefore: readonly string[] = []
  /** Whose bots are shared, and the way to that very Cloud. */
  let shared: (MirroredCloud & { readonly session: OwnerSession }) | undefined
  /** The Cloud that the last pass began with. */
  let met: MirroredCloud | undefined
  let since = { records: NEVER, memory: NEVER }
  let sole = false
  let passing: Promise<void> | undefined
  let wantsMore = false
  /** The computer falls asleep, or the account leaves: nothing begins before that is over. */
  let paused = NEVER
  /** The account that leaves. */
  let leaving: string | undefined
  let lastFailure = 'My Cloud did not answer.'
  let callOff = () => {}
  let stopBeating: (() => void) | undefined

  const turn = createTurn({
    clock,
    startWatch,
    async tell(word) {
      const cloud = shared?.origin ?? needs.cloud()?.origin
      return (await needs.local.call('POST', HERE, { v: 1, cloud, ...word }, { timeoutMs: HERE_MS })).ok
    },
    lost: () => lose(`My Cloud's lease could not be renewed (${lastFailure}); this computer waits until it can`),
  })
  const lease = createLease({ session: needs.session, holder: () => holder, computer: () => name })
  const hasLeft = () => leaving !== undefined && needs.inUse()?.account !== leaving
  const isOver = () => closed || (paused() < PAUSE_MS && !hasLeft())
  /** Somebody else is signed in by now: what was begun for this Cloud would go on at theirs. */
  function isAnothers(cloud: MirroredCloud | undefined) {
    const now = needs.inUse()
    if (!cloud || !now) return false
    // While the service is silent, nobody knows where their Cloud is.
    return now.account !== cloud.account || (now.origin !== null && now.origin !== cloud.origin)
  }
  /** My Cloud hasn't yet been told that each goes its own way. */
  function isSharing() {
    if (turn.mode() !== 'off') return true
    const { origin } = needs.cloud() ?? {}
    const mirrored = state.mirrored(origin)
    return mirrored.on && (origin !== undefined || isUndecided(needs.active(mirrored)))
  }

  const leftThere = createLeftThere({ ...needs, note: (line) => mirror.note(line) })
  const former = createFormerClouds({
    needs,
    leftThere,
    meet: () => mirror.meet(),
    holder: () => holder,
    note: (line) => mirror.note(line),
    // The bots run here until the new one answers.
    heard: async () => !shared && turn.stop(),
  })

  const mirror: Mirror = {
    needs,
    turn,
    lease,
    homeless: new Map(),
    failed: new Map(),
    held: new Set(),
    isStill: false,
    over: () => isOver() || isAnothers(met),
    computer: () => name,
    async meet() {
      holder ??= (await needs.me().catch(() => null))?.holder
      name = (await needs.computer().catch(() => '')).trim() || name
      return holder !== undefined
    },
    async askHere() {
      const hear = turn.listen()
      const answer = await needs.local.call('GET', HERE, undefined, { timeoutMs: HERE_MS }).catch(() => undefined)
      const said = answer?.ok ? here(answer.body) : undefined
      if (said) hear(said.state, said.answers)
      return said?.routines
    },
    note(line) {
      if (line !== notedBefore[noted.length]) log(`home mirror: ${line}`)
      noted = [...noted, line]
    },
    soon() {
      wantsMore = true
    },
    carried({ records, memory }) {
      since = { records: records ? startWatch() : since.records, memory: memory ? startWatch() : since.memory }
    },
    settleLeft: async (origin) => (await leftThere.takeBack(origin)) && leftThere.rest(former.unheard()),
    deliver: createDelivery({
      ...needs,
      holder: () => holder,
      // My Cloud's page would only show the answers once the bots are home.
      isOn: () => !mirror.over() && turn.mode() === 'running' && !needs.comingHome(),
      delivered: () => void tick(),
    }),
  }

  return {
    mode: turn.mode,
    isSharing,
    tick,
    beat,
    /** Settles once both sides know all that was done on either. Fails while that can't be. */
    async catchUp() {
      if (!isSharing()) return
      await passing
      since = { records: NEVER, memory: NEVER }
      await tick()
      if (isSharing() && since.records === NEVER) throw new Error("My Cloud isn't in step yet.")
    },
    /** What was made for a bot on My Cloud alone, and what it wrote there, comes here, too. Fails while that can't be. */
    async bringMade(bot: string) {
      if (!isSharing()) return
      const failed = await needs.send.bringMade(await needs.session(), sessionHere(needs.local), bot)
      failUnlessFinal(failed, 'come from My Cloud')
    },
    /** What a bot wrote here goes to My Cloud. Fails while that can't be. */
    async sendWritten(bot: string) {
      if (!isSharing()) return
      failUnlessFinal(await needs.send.sendWritten(bot, name || null), 'reach My Cloud')
    },
    /** Something may have changed: the sign-in, My Cloud, the switch, or the workspace that runs here. */
    kick() {
      if (!closed) stopBeating ??= every(BEAT_MS, beat)
      return tick()
    },
    /** The computer falls asleep: My Cloud runs the bots meanwhile. */
    async sleep() {
      paused = startWatch()
      leaving = undefined
      if (turn.mode() === 'running') await letGo()
    },
    wake() {
      paused = NEVER
      return tick()
    },
    /** The account leaves soon, and only it can ask whether its Cloud still runs. */
    async aboutToLeave() {
      if (!isSharing()) return
      await Promise.race([needs.askService(), wait(clock, ASK_MS)])
      await former.goOnWithout()
    },
    /**
     * The account leaves this computer. Both sides go on by themselves, and what runs here stops there. A Cloud that can't
     * be reached hears that as soon as it answers, and nothing else: both would run the bots until then.
     */
    async leave() {
      const origin = shared?.origin ?? needs.cloud()?.origin
      if (origin === undefined || (turn.mode() === 'off' && !state.isOn(origin)) || leftThere.isNothing(origin)) return
      paused = startWatch()
      leaving = needs.inUse()?.account
      let isLate = false
      let isHeard = false
      await Promise.race([free(), wait(clock, LEAVE_MS)])
      isLate = true
      const session = !isHeard && (await mirror.meet()) && (await needs.lastSession(origin))
      if (session) tellLater(session)

      async function free() {
        // It may be about to take the lease, or to switch on there what stops now.
        await Promise.race([passing, wait(clock, LEAVE_MS / 2)])
        const session = async () => {
          if (isLate) throw new Error('The account has left.')
          return needs.session()
        }
        while (!isLate && !isHeard) {
          isHeard = await standDown(origin, { apart: true, session })
          if (!isHeard) await wait(clock, LEAVE_AGAIN_MS)
        }
      }
    },
    /** The app closes: nothing begins here from now on. */
    close() {
      closed = true
      callOff()
      stopBeating?.()
      state.save()
      const isOurs = lease.mayHold() && !isHeldBack()
      const stopped = isOurs ? rest() : Promise.resolve(undefined)
      return {
        /** Settles once this computer's server knows that it must begin nothing more. */
        stopped,
        /** My Cloud goes on at once, from where the bots got here. For when that server has ended. */
        async letGo() {
          if (isOurs) await lease.release(await stopped).catch(() => {})
        },
      }
    },
  }

  /** What can never go keeps no bot from moving. */
  function failUnlessFinal(failed: readonly SendFailure[], what: string) {
    for (const { label, error } of failed) log(`home mirror: ${label} did not ${what} (${error})`)
    const left = failed.find(({ final }) => !final)
    if (left) throw new Error(left.error)
  }

  function every(ms: number, work: () => unknown) {
    let stop = clock.after(ms, again)
    return () => stop()

    function again() {
      stop = clock.after(ms, again)
      void work()
    }
  }

  /** The lease is a way home's. */
  function isHeldBack() {
    try {
      return isUndecided(needs.active({ on: true, known: true }))
    } catch {
      return false
    }
  }

  function tick(): Promise<void> {
    if (closed) return Promise.resolve()
    if (passing) wantsMore = true
    passing ??= pass()
      .catch((error) => log(`home mirror: ${words(error)}`))
      .finally(() => {
        passing = undefined
        if (closed) return
        const isIdle = turn.mode() === 'off' && turn.taken() === 'off'
        callOff()
        callOff = clock.after(wantsMore ? SETTLING_MS : isIdle ? IDLE_MS : TICK_MS, () => void tick())
        wantsMore = false
      })
    return passing
  }

  async function pass() {
    if (noted.length) [notedBefore, noted] = [noted, []]
    await turn.repeat()
    if (isOver()) return
    if (turn.isSilent()) lose(OLD)
    const cloud = needs.cloud()
    met = cloud
    await former.goOnWithout()
    if (cloud) await follow(cloud)
    const left = former.leave()
    // What runs here already doesn't wait for it.
    if (turn.mode() !== 'running') await Promise.race([left, wait(clock, LEAVE_MS)])
    if (isAnothers(cloud)) return

    const answer = needs.active(state.mirrored(cloud?.origin))
    if (answer === 'answers' && turn.mode() !== 'running' && (await mirror.askHere())) await answersMeanwhile(mirror)
    if (isUndecided(answer)) return
    if (answer !== 'yes' || !cloud) {
      // An ended one counts as shared until its rest is here, and one that stopped until it is back.
      await standDown(cloud?.ended || cloud?.stopped ? undefined : cloud?.origin, { apart: answer === 'apart' })
      await former.bringRest(cloud)
      return
    }
    const look: Look = { cloud, sole, ...dueTimes(since) }
    const noLonger = turn.mode() === 'running' ? () => {} : clock.after(SETTLING_MS, () => answersMeanwhile(mirror))
    await goThrough(look).finally(noLonger)
    sole = look.sole
    if (turn.mode() === 'running') await former.bringRest(cloud)
  }

  async function goThrough(look: Look) {
    for (const { before, ends } of PASS) {
      const wasRunning = turn.mode() === 'running'
      if (before && wasRunning) continue
      if (mirror.over() || (await ends(mirror, look))) break
      if (wasRunning && turn.mode() !== 'running') {
        // The lease got lost on the way: the order begins anew.
        mirror.soon()
        break
      }
      if (turn.mode() === 'running') shared ??= { ...look.cloud, session: await needs.session() }
    }
  }

  /** What is shared with one Cloud of one account never goes to another's. */
  async function follow({ account, origin, formerOrigins = [] }: MirroredCloud) {
    if (!shared || (shared.account === account && shared.origin === origin)) return
    const isSame = shared.account === account && formerOrigins.includes(shared.origin)
    // The sign-in there can't be renewed, and is kept from whoever asks for one at the new Cloud.
    const last = !isSame && shared.account === account && (await needs.lastSession(shared.origin))
    const isLeft = last && (await leaveFormer(last))
    if (!isSame && !isLeft && turn.mode() === 'running') await letGo(last || shared.session)
    // It runs them until then, and nobody would afterwards while the new one doesn't answer.
    if (last && !isLeft) tellLater(last, () => !shared && turn.stop())
    if (!isSame) since = { records: NEVER, memory: NEVER }
    shared = undefined
  }

  /**
   * The same account's former Cloud goes on beside the new one, which has the same bots. What is on here stops there, and
   * the bots run here until the new one answers. Answers whether it has stopped.
   */
  async function leaveFormer(session: OwnerSession): Promise<boolean> {
    try {
      await needs.send.mirrorLeave([], session)
    } catch {
      return false
    }
    const hasHeard = await lease.release({}, { forget: true, at: async () => session }).catch(() => false)
    if (hasHeard) state.turnOff(session.origin)
    await turn.stop()
    await session.close().catch(() => {})
    return true
  }

  /** A Cloud that this computer leaves can't be reached, and would run for good what runs here. */
  function tellLater(session: OwnerSession, heard = (): unknown => undefined) {
    const { origin } = session
    void sayLastWords({
      ...needs,
      session,
      holder,
      isOver: () => closed || !state.isOn(origin) || needs.cloud()?.origin === origin,
      soonOn: () => state.left(origin),
      said() {
        state.turnOff(origin)
        void heard()
        void tick()
      },
    })
  }

  /** Answers how far this computer's automations are. Nobody knows that before it waits. */
  async function rest() {
    return (await turn.wait()) ? mirror.askHere() : undefined
  }

  /** My Cloud goes on from where the bots got here. One that doesn't hear it goes on by itself. */
  async function letGo(session = shared?.session) {
    const routines = await rest()
    // This computer may not have heard that it must wait.
    if (turn.taken() !== 'waiting') return
    await lease.release(routines, session && { at: async () => session }).catch(() => {})
  }

  function lose(reason: string, computer?: string) {
    if (turn.mode() !== 'running') return
    mirror.note(reason)
    void (computer === undefined ? turn.wait({ answers: !needs.comingHome() }) : turn.waitFor(computer))
  }

  /** Settles in time for the next one, whatever hangs. */
  async function beat() {
    if (!closed) await Promise.race([renew(), wait(clock, BEAT_MS)])
  }

  async function renew() {
    await turn.repeat()
    if (mirror.over() || turn.mode() !== 'running' || needs.comingHome()) return
    const routines = await mirror.askHere()
    // My Cloud must not rest for bots that nobody runs.
    if (mirror.over() || !routines || mirror.isStill || turn.mode() !== 'running') return
    // An ask would stop My Cloud in the middle of what it does.
    if (turn.isSilent()) return lose(OLD)
    const asked = startWatch()
    const answer = await lease.ask(routines, BEAT_MS)
    if (mirror.over() || turn.mode() !== 'running') return
    if (answer.said === 'asleep') turn.rests()
    else if (answer.said === 'other') lose(othersTurn(answer.computer), answer.computer)
    // It may have run out and been given anew: what My Cloud did meanwhile comes first.
    else if (turn.isOld()) lose(OLD)
    else if (answer.said === 'held') turn.confirm(asked)
    else {
      lastFailure = whyNot(answer)
      // It may have stopped for a payment, and then the bots need not wait for it.
      void needs.askService().catch(() => {})
    }
  }

  /** Answers whether this computer goes on by itself now. */
  async function standDown(
    origin: string | undefined,
    { apart, session = needs.session }: { readonly apart: boolean; readonly session?: typeof needs.session },
  ): Promise<boolean> {
    const mirrored = origin !== undefined && state.isOn(origin)
    if (apart && (mirrored || needs.everything()) && !former.isGone(origin)) {
      try {
        await needs.send.mirrorLeave(mirrored ? state.left(origin) : [])
      } catch (error) {
        const reason = words(error)
        log(`home mirror: this computer's automations could not be stopped on My Cloud yet (${reason}); trying again`)
        return false
      }
    }
    if ((turn.mode() === 'running' || mirrored) && (await mirror.meet())) {
      const routines = turn.mode() === 'running' ? await mirror.askHere() : {}
      const heard = await lease.release(routines, { forget: true, at: session }).catch(() => false)
      if (heard && mirrored) state.turnOff(origin)
    }
    // One whose lease this computer still holds counts on it.
    const isHeld = turn.mode() === 'running' && shared !== undefined && former.unheard().includes(shared.origin)
    if (isHeld || !(await leftThere.rest(former.unheard()))) return false
    if (turn.mode() !== 'off') mirror.note('this computer no longer keeps My Cloud in step')
    shared = undefined
    await turn.stop()
    return true
  }
}
