import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { EnginePage } from '../pages/engine-page.ts'

/** Milliseconds that a server's page waits at most for what its pages had stored. */
const patience = 10_000

/**
 * What an origin's pages store, such as a letter that isn't sent yet, goes along as they get a partition of their own, and
 * back as they lose it.
 */
export function createMovedStorage({
  origin,
  emptyPage,
  folder,
  shared,
  apart,
  log,
}: {
  origin: string
  /** Where each address has a document with nothing in it. */
  emptyPage: string
  /** The partition's. */
  folder: string
  /** Opens a page in the app's own session, and one in the partition. */
  shared(): EnginePage
  apart(): EnginePage
  log: (line: string) => void
}) {
  /** A file that says that it lies in the partition. */
  const note = join(folder, 'Storage Moved')
  // This computer's own page can have had that address, and its letters are for nobody else, nor others' for it.
  let isSettled = new URL(origin).hostname === '127.0.0.1'

  /**
   * The usual way to load leads to where the storage is to be. Neither the server nor its worker is asked: with an answer
   * there, they could change what the person has at other places.
   */
  async function runAtOrigin(page: EnginePage, script: string) {
    const session = await page.session()
    session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 })
    session.send('Network.setBypassServiceWorker', { bypass: true })
    const there = session.send('Page.navigate', { url: origin + emptyPage })
    // A new page stands still until it knows where to.
    session.send('Runtime.runIfWaitingForDebugger')
    await there
    if ((await page.run('location.origin')) !== origin) throw new Error('no document there')
    return page.run(script)
  }

  async function move(from: () => EnginePage, to: () => EnginePage) {
    const old = from()
    const pages = [old]
    try {
      const stored = await runAtOrigin(old, 'JSON.stringify(Object.entries(localStorage))')
      if (stored === '[]') return
      const next = to()
      pages.push(next)
      const isNew = 'localStorage.getItem(name) === null'
      await runAtOrigin(next, `for (const [name, value] of ${stored}) if (${isNew}) localStorage.setItem(name, value)`)
      await old.run('localStorage.clear()')
    } finally {
      for (const page of pages) if (page.alive()) page.close()
    }
  }

  /** Before a page of that origin loads a document, in the partition or not. */
  return (isApart: boolean): Promise<unknown> | undefined => {
    if (isSettled || isApart === existsSync(note)) return undefined
    isSettled = true // Its own pages don't wait for it.
    const moved = (isApart ? move(shared, apart) : move(apart, shared))
      .then(() => (isApart ? writeFileSync(note, '') : rmSync(note)))
      .then(
        () => {
          isSettled = false
        },
        (error) => log(`what pages of ${origin} had stored isn't there yet: ${error.message}`),
      )
    return Promise.race([moved, sleep(patience, undefined, { ref: false })])
  }
}
