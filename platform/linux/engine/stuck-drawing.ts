import { readdirSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from '../../pages.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { endProcess, processesOf, workOf } from '../processes.ts'
import type { Engine } from './engine.ts'

/** Milliseconds that something new may take to be seen. */
const patience = 2000
/** For how long whoever draws is watched then, and the share of that time which is no mere drawing. */
const [watched, stuck] = [3000, 0.7]
/** What a page that ended leaves to be drawn comes a moment later. */
const rest = 100

/** The second picture is asked for once the first one is there. */
const drawn =
  'document.hidden || new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => done(0))))'

/**
 * One process of the engine draws all windows, one picture after the other, and a page can have it draw one for minutes.
 * Where a page that has just come can't be seen because of that, the one from before ends, and the drawing begins anew.
 */
export async function endStuckDrawing(engine: Pick<Engine, 'pid'>, page: Pick<Page, 'run'>, before?: EnginePage) {
  let waits = true
  const stop = () => {
    waits = false
  }
  page.run(drawn).then(stop, stop)
  // One that never came draws nothing.
  const session = await before?.session().catch(() => undefined)
  await pause(patience)
  const drawing = waits && (await stuckDrawing(engine.pid()))
  if (!drawing || !waits) return
  if (session && !session.ended()) {
    session.send('Page.crash')
    // Answered by the engine alone, once the order is on its way.
    await session.send('Target.getTargetInfo').catch(() => {})
    await pause(rest)
  }
  endProcess(drawing)
}

/** The process that draws, if one of its threads does nothing else. On a busy computer, others have their turn too. */
async function stuckDrawing(engine: number | undefined): Promise<number | undefined> {
  const [drawing] = engine ? processesOf(engine, 'gpu-process') : []
  if (!drawing) return
  const since = performance.now()
  const threads = readdirSync(`/proc/${drawing}/task`).map((thread) => `${drawing}/task/${thread}`)
  const before = new Map(threads.map((thread) => [thread, workOf(thread)]))
  await pause(watched)
  const most = Math.max(...Array.from(before, ([thread, time]) => workOf(thread) - time))
  return most > stuck * (performance.now() - since) ? drawing : undefined
}

const pause = (time: number) => sleep(time, undefined, { ref: false })
