import { setTimeout as sleep } from 'node:timers/promises'
import type { Engine } from '../engine/engine.ts'
import { endBusyPage, endJammedEngine } from '../engine/held-pages.ts'
import { endStuckDrawing } from '../engine/stuck-drawing.ts'
import type { Body } from './engine-page.ts'
import type { KeptPage } from './page.ts'

/** How long a page that has painted may take to be seen in its window. */
const showing = 400
/** How long a page that was left may keep the engine busy before the next one is seen. */
const calm = 2000

/** What the person sees stays until there is something else, but has no more to do with the app. */
export function retire({ page }: KeptPage, body: Body, { engine, close }: { engine: Engine; close: () => void }) {
  // Its guards stay: nobody lets its requests go on, and what it opens stands still.
  const left = body.session.leave()
  left.on('Page.javascriptDialogOpening', () => void left.send('Page.handleJavaScriptDialog', { accept: true }))
  // Nobody counts its files any more: it could fill the disk.
  left.on('Page.downloadWillBegin', () => end())
  let isOver = false
  void keepCalm()
  const offs = [
    page.on('destroyed', end),
    page.on('stopped', () => {
      endSoon()
      void endStuckDrawing(engine, page)
    }),
    page.onBody((next) =>
      next.session.on('Page.lifecycleEvent', ({ name, frameId }) => {
        if (name === 'firstPaint' && frameId === next.target && page.url()) endSoon()
      }),
    ),
  ]

  function endSoon() {
    setTimeout(end, showing).unref()
  }

  function end() {
    // Both of what it waits for can come, the later one when the page is gone.
    if (isOver) return
    isOver = true
    for (const off of offs.splice(0)) off()
    close()
  }

  /** It could keep the engine from the page that is to come. */
  async function keepCalm() {
    while (!isOver && !left.ended()) {
      let answers = false
      left.send('Runtime.evaluate', { expression: '0' }).then(
        () => {
          answers = true
        },
        () => {},
      )
      await sleep(calm, undefined, { ref: false })
      if (isOver) return
      await endBusyPage(engine, left)
      if (!answers) await endJammedEngine(engine, () => !isOver)
    }
  }
}
