import { type ChildProcess, spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { commandOf, endGroup, processesOf, workOf } from '../processes.ts'
import type { Engine } from './engine.ts'
import type { Session } from './session.ts'

const moment = 1000
/** Milliseconds that the engine may take to get to the next page, and moments of work in a row that are no mere loading. */
const jam = 3000
const long = 3
/** An engine that ends quickly several times in a row stays off, so none is ended again so soon. */
const betweenEnds = 60_000
const lastEnds = new WeakMap<Pick<Engine, 'pid'>, number>()
/** Milliseconds in it that an engine works which a page keeps busy. */
const busy = 250
/** Those that a page has worked by then if it may be the cause. */
const atWork = 100
/** In so many milliseconds an engine answers that isn't behind. */
const prompt = 100
/** Milliseconds that the person may wait for a menu or a box before the engine is looked at, and how often it is. */
const patience = 1000
const mostLooks = 10
/** How long a page stands still for it at most before that helped, and afterwards. */
const longestWork = 20_000
const longestRest = 30_000

/**
 * Sees to it that what the person asked for comes, whatever a page has the engine do meanwhile: the page that works most
 * stands still until then. On a computer that is merely slow it loses nothing but that moment; a page that does it again
 * and again stands still for twice as long each time, and can be left like any that hangs. Where that doesn't help, since
 * the engine goes on for minutes with what the page had asked for before, the engine ends.
 */
export function createHurry(engine: Pick<Engine, 'pid'>, most = longestWork) {
  const late = new Set<Promise<unknown>>()
  const rests = new Map<number, number>()
  let looking = false

  return <Answer>(asked: Promise<Answer>): Promise<Answer> => {
    const limit = setTimeout(() => {
      late.add(asked)
      if (!looking) void makeWay()
    }, patience).unref()
    const end = () => {
      clearTimeout(limit)
      late.delete(asked)
    }
    asked.then(end, end)
    return asked
  }

  async function makeWay() {
    looking = true
    const tried = new Set<number>()
    for (let looks = 0; late.size && looks < mostLooks; looks += 1) {
      const pid = engine.pid()
      // A computer that is short of files can't be looked at for now.
      const page = await (pid ? busiestPage(pid, tried).catch(() => pause(moment)) : pause(moment))
      if (!pid || !page || !late.size) continue
      const letGo = hold(page)
      const since = performance.now()
      // What the page had asked for before takes a while. Once that is done and nothing came, it was another page.
      let isWorking = true
      while (late.size && isWorking && performance.now() - since < most) isWorking = await isKeptBusy(pid)
      if (late.size && isWorking) endSeldom(engine)
      if (late.size) tried.add(page)
      else {
        const rest = Math.min(2 * (rests.get(page) ?? moment), longestRest)
        rests.set(page, rest)
        await pause(rest)
      }
      letGo()
    }
    late.clear()
    looking = false
  }
}

export type Hurry = ReturnType<typeof createHurry>

/** Pages that stand still for others, and for how many of them. */
const held = new Map<number, { holder: ChildProcess; times: number }>()
/** Whether this page stands still for others. */
export const isHeld = (page: number) => held.has(page)

/** Has a page stand still until all who hold it let it go. */
function hold(page: number): () => void {
  const standing = held.get(page) ?? { holder: startHolder(page), times: 0 }
  held.set(page, standing)
  standing.times += 1
  return () => {
    standing.times -= 1
    if (standing.times) return
    held.delete(page)
    // One that couldn't be started has none.
    standing.holder.stdin?.destroy()
  }
}

/** Lets the page go also where the app ends in whatever way: it would outlive the engine. */
function startHolder(page: number) {
  const holder = spawn('sh', ['-c', 'kill -STOP $0; read _; kill -CONT $0', `${page}`], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  holder.on('error', () => {})
  holder.unref()
  return holder
}

/** The page that has worked most for a moment in which the engine had much to do, too. */
async function busiestPage(engine: number, but: ReadonlySet<number>): Promise<number | undefined> {
  const before = new Map(pagesOf(engine).map((pid) => [pid, workOf(pid)]))
  if (!(await isKeptBusy(engine))) return
  const [busiest] = [...before]
    .filter(([pid]) => !but.has(pid))
    .map(([pid, work]) => ({ pid, work: workOf(pid) - work }))
    .sort((one, other) => other.work - one.work)
  return busiest?.pid
}

/**
 * Ends a page while the engine itself, and not only its pages, has much to do. All of them stand still meanwhile, so that
 * the engine gets to the order.
 */
export async function endBusyPage(engine: Pick<Engine, 'pid'>, page: Session) {
  const pid = engine.pid()
  if (!pid || !(await isKeptBusy(pid))) return
  const letGo = pagesOf(pid).map(hold)
  page.send('Page.stopLoading')
  page.send('Page.crash')
  // Answered by the engine alone, once the order is on its way.
  await page.send('Target.getTargetInfo').catch(() => {})
  for (const one of letGo) one()
}

/**
 * Has the pages at work stand still whenever the engine `isBehind` with what they ask of it, until it has caught up and others
 * had their turn. Otherwise all that it hears and tells would come later and later.
 */
export async function letCatchUp(
  engine: Pick<Engine, 'pid'>,
  page: Session,
  { meanwhile, isBehind }: { meanwhile: Promise<unknown>; isBehind: () => void },
) {
  const all = watch(meanwhile)
  for (let wait = prompt; !all.isOver; wait = Math.min(wait + prompt, moment)) {
    // Answered by the engine alone.
    const answer = watch(page.send('Target.getTargetInfo'))
    await pause(wait)
    const pid = engine.pid()
    if (answer.isOver || !pid) continue
    const before = workOf(pid)
    const pages = pagesOf(pid).map((one) => ({ one, before: workOf(one) }))
    while (!answer.isOver && workOf(pid) - before < busy) await Promise.race([answer.over, pause(prompt)])
    // Where this process stood still itself, the answer is there by now.
    await pause(0)
    if (answer.isOver) continue
    isBehind()
    const letGo = pages.filter(({ one, before }) => workOf(one) - before >= atWork).map(({ one }) => hold(one))
    await answer.over
    await pause(moment / 2)
    for (const one of letGo) one()
    wait = 0
  }
}

function watch(work: Promise<unknown>) {
  const watched = { isOver: false, over: work.then(end, end) }
  function end() {
    watched.isOver = true
  }
  return watched
}

/**
 * Ends the engine while what a page had asked for before it was left still keeps it from the next one, as thousands of
 * cookies do. The new one loads what is `awaited`.
 */
export async function endJammedEngine(engine: Pick<Engine, 'pid'>, awaited: () => boolean) {
  await pause(jam)
  const pid = engine.pid()
  for (let looks = 0; looks < long; looks += 1) if (!pid || !awaited() || !(await isKeptBusy(pid))) return
  if (awaited()) endSeldom(engine)
}

/** A new one has forgotten what pages had asked for, and loads them anew. */
function endSeldom(engine: Pick<Engine, 'pid'>) {
  const last = lastEnds.get(engine) ?? Number.NEGATIVE_INFINITY
  if (performance.now() - last < betweenEnds) return
  lastEnds.set(engine, performance.now())
  // Asked to close, it would end the pages for good.
  endGroup(engine.pid())
}

/**
 * Ends the engine once the process that makes those of its pages has ended, as where memory runs out: it could show none
 * any more, and says nothing of that.
 */
export function endBarrenEngine(engine: Pick<Engine, 'pid'>) {
  const pid = engine.pid()
  if (pid && !processesOf(pid, 'zygote').some((one) => !commandOf(one).includes('--no-zygote-sandbox'))) endGroup(pid)
}

const pause = (time: number) => sleep(time, undefined, { ref: false })

async function isKeptBusy(engine: number): Promise<boolean> {
  const before = workOf(engine)
  await pause(moment)
  return workOf(engine) - before >= busy
}

const pagesOf = (engine: number) => processesOf(engine, 'renderer')
