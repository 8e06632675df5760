import { anotherComputer } from './another-computer.ts'
import { words } from './answers.ts'
import { bringLate } from './attachments.ts'
import { type Lease, othersTurn, whyNot } from './lease.ts'
import { followOthers } from './moved-on.ts'
import type { HomeMirrorNeeds, MirroredCloud } from './needs.ts'
import { pullChats } from './pull-chats.ts'
import type { Routines, Turn } from './turn.ts'

const RECORDS_MS = 300_000
const MEMORY_MS = 900_000
const ASK_MS = 30_000
const FAILURES_LOGGED = 5

/** What one look at both sides goes by. */
export interface Look {
  readonly cloud: MirroredCloud
  /** No other computer uses My Cloud, and this one took on all that it ran. */
  sole: boolean
  /** The bots and automations go along this time. */
  readonly records: boolean
  readonly memory: boolean
}

/** What shares the bots, as the steps of a pass know it. */
export interface Mirror {
  readonly needs: HomeMirrorNeeds
  readonly turn: Turn
  readonly lease: Lease
  /** Conversations whose bots aren't here. */
  readonly homeless: Map<string, string>
  /** Conversations that couldn't come, with how often in a row. */
  readonly failed: Map<string, number>
  /** Conversations of which this computer has what came from My Cloud, as was seen since the app started. */
  readonly held: Set<string>
  /** This computer's copy stands still, and nobody knows for what. */
  isStill: boolean
  /** The app is closing, or the computer falls asleep. */
  over(): boolean
  /** This computer's name, once it is known. */
  computer(): string
  /** Learns who this computer is. Answers whether it knows. */
  meet(): Promise<boolean>
  /** How far this computer's automations are; nothing when its own copy doesn't answer. */
  askHere(): Promise<Routines | undefined>
  /** Logs a line once for as long as it stays so. */
  note(line: string): void
  /** Another pass is wanted soon. */
  soon(): void
  /** They went along. */
  carried(what: Pick<Look, 'records' | 'memory'>): void
  /** What was left to this Cloud while its account was away is on here again. Answers whether it is. */
  settleLeft(origin: string): Promise<boolean>
  /** Begins to hand over what is written on My Cloud's page. */
  deliver(): void
}

interface PassStep {
  readonly name: string
  /** Only before the bots run here. */
  readonly before?: true
  /** Whether the pass ends here, and the next one begins anew. */
  ends(mirror: Mirror, look: Look): Promise<boolean>
}

/**
 * The order is the promise: this computer waits before anything comes, all that My Cloud did is here before the lease
 * is taken, and only then the bots run here and what they do goes there.
 */
export const PASS: readonly PassStep[] = [
  { name: 'this computer says who and how it is', ends: unknownHere },
  { name: 'My Cloud keeps a lease', before: true, ends: keepsNoLease },
  { name: 'what My Cloud made', ends: comesFirst },
  { name: 'the bots wait here', before: true, ends: notWaiting },
  { name: 'rows come', ends: notPulled },
  { name: 'bots that another computer moved', ends: followed },
  { name: 'the lease', before: true, ends: notLeased },
  { name: 'what changed goes', ends: pushed },
]

export const dueTimes = (since: { readonly records: () => number; readonly memory: () => number }) => ({
  records: since.records() >= RECORDS_MS,
  memory: since.memory() >= MEMORY_MS,
})

/**
 * My Cloud can't be asked whose turn it is. What the bots do by themselves may run there, and begins nowhere else; whoever
 * writes to them here needn't wait for that. A way home has them stand still.
 */
export async function answersMeanwhile({ needs, turn, over }: Mirror): Promise<true> {
  const mayAnswer = turn.taken() === 'waiting' && !turn.isOthers() && !needs.comingHome()
  if (mayAnswer && !over()) await turn.wait({ answers: true })
  return true
}

async function unknownHere(mirror: Mirror) {
  if (!(await mirror.meet())) {
    mirror.note('waiting until this computer knows which one it is')
    return true
  }
  if (!(await mirror.askHere())) {
    mirror.note("this computer's server does not answer yet")
    return true
  }
  mirror.isStill = await mirror.needs.frozen().catch(() => true)
  return mirror.isStill
}

/** Asked while this computer's bots still run: an old Cloud never rests for them. */
async function keepsNoLease(mirror: Mirror, look: Look) {
  const { needs, turn, lease, note } = mirror
  const answer = await lease.read().catch(() => undefined)
  if (answer?.own && answer.status === 404) {
    note('My Cloud keeps no lease yet (it updates by itself); this computer runs its bots as before')
    await turn.stop()
    return true
  }
  // It has come home, and My Cloud goes on with the same automations until it hears so.
  if (turn.taken() === 'waiting') needs.state.turnOn(look.cloud)
  look.sole = false
  if (!needs.everything()) return false
  const me = answer?.ok ? await needs.me().catch(() => null) : null
  if (!me) {
    // No answer must never count as no other computer.
    note('My Cloud could not say which computers use it; trying again')
    return answersMeanwhile(mirror)
  }
  look.sole = anotherComputer(answer?.body, me) === null
  return false
}

async function comesFirst(mirror: Mirror, { sole, records }: Look) {
  const { needs, turn, note } = mirror
  const isRunning = turn.mode() === 'running'
  if (isRunning && !records) return false
  const found = await needs.send.mirrorable({ sole }).catch((error) => {
    if (!isRunning) note(`My Cloud could not be asked what runs there (${words(error)}); trying again`)
    return undefined
  })
  if (!found) return !isRunning && answersMeanwhile(mirror)
  if (found.ok) return false

  const names = found.names.join(', ')
  if (found.isFolderLost && !isRunning) {
    note(`this computer lost the folder with its bots (${names}); My Cloud has them, and is their home from now on`)
    needs.startAfresh()
    await turn.wait()
    return true
  }
  if (found.why !== 'behind') {
    note(`My Cloud has ${found.why} this computer lacks (${names}); this computer runs the bots anyway`)
    return false
  }
  const answer = needs.rejoin(found.keys ?? [])
  if (answer === 'under way' && !isRunning) {
    note(`My Cloud made things this computer lacks while it was away (${names}); they come here first`)
    await turn.wait()
    return true
  }
  if (answer !== 'known') {
    note(`My Cloud made things this computer lacks (${names}); this computer runs the bots anyway`)
  }
  return false
}

async function notWaiting({ needs, turn, note, settleLeft }: Mirror, { cloud }: Look) {
  needs.state.turnOn(cloud)
  // My Cloud's switches follow this computer's.
  if ((await turn.wait()) && (await settleLeft(cloud.origin))) return false
  note("this computer's server could not hold its bots yet")
  return true
}

async function notPulled(mirror: Mirror, { cloud, records }: Look) {
  const { needs, turn, note, homeless, failed, held } = mirror
  // Their bots may have come since.
  if (records) homeless.clear()
  const wasRunning = turn.mode() === 'running'
  try {
    const pulled = needs.state.pulled(cloud.origin)
    const sides = { session: await needs.session(), local: needs.local, late: needs.state.late(cloud.origin) }
    const { messages, conversations } = await pullChats({
      ...{ ...sides, pulled, homeless, failed, held },
      async lost() {
        await needs.send.sendAgain()
        note('My Cloud had lost some of what went there, which goes again')
      },
    })
    // No bot waits for these.
    if (records && wasRunning) await bringLate(sides).catch(() => {})
    if (messages || conversations) {
      needs.log(`home mirror: brought ${messages} messages and ${conversations} conversations from My Cloud`)
    }
    return false
  } catch (error) {
    if (wasRunning) needs.log(`home mirror: a pull from My Cloud failed (${words(error)})`)
    else {
      note(
        `what My Cloud did while this computer was away could not be brought yet (${words(error)}); ` +
          'the lease is not taken and the bots wait here. Trying again.',
      )
    }
    return !wasRunning && answersMeanwhile(mirror)
  } finally {
    needs.state.save()
  }
}

async function followed({ needs, turn, homeless, soon }: Mirror, { cloud, records }: Look) {
  if (turn.mode() === 'running' && !records) return false
  try {
    if (!(await followOthers(needs, cloud))) return false
    // What was said to them meanwhile comes before they begin.
    homeless.clear()
    soon()
    return true
  } catch (error) {
    needs.log(`home mirror: a bot is still where it was (${words(error)})`)
    return false
  }
}

async function notLeased(mirror: Mirror) {
  const { needs, turn, lease, note } = mirror
  const routines = await mirror.askHere()
  if (!routines || mirror.over()) return true
  const since = needs.startWatch()
  const answer = await lease.ask(routines, ASK_MS)
  if (mirror.over()) return true
  if (answer.said === 'other') {
    note(othersTurn(answer.computer))
    await turn.waitFor(answer.computer)
    return true
  }
  if (answer.said !== 'held') {
    note(`My Cloud's lease could not be taken (${whyNot(answer)}); the bots wait here. Trying again.`)
    return answersMeanwhile(mirror)
  }
  turn.confirm(since)
  if (turn.isOld()) return true
  if (!(await turn.run(answer.routines))) {
    note("this computer's server could not start its bots yet")
    return true
  }
  note("this computer holds My Cloud's lease and runs the bots")
  mirror.deliver()
  for (const tell of [needs.joined, needs.running]) {
    try {
      tell()
    } catch {
      // The bots run, whoever can't hear it.
    }
  }
  return false
}

async function pushed(mirror: Mirror, { sole: everything, records, memory }: Look) {
  const { needs, turn } = mirror
  const { log } = needs
  if (turn.mode() !== 'running') return true
  mirror.deliver()
  try {
    const { failed, chats } = await needs.send.mirror({
      records,
      memory,
      everything,
      isApart: () => turn.mode() === 'off',
      computer: mirror.computer() || null,
    })
    mirror.carried({ records, memory })
    for (const { label, error } of failed.slice(0, FAILURES_LOGGED)) {
      log(`home mirror: ${label} did not reach My Cloud (${error})`)
    }
    if (chats?.left) mirror.soon()
  } catch (error) {
    log(`home mirror: My Cloud's copy waits (${words(error)})`)
  }
  return true
}
