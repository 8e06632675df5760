import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { EnginePage } from '../pages/engine-page.ts'

/** Milliseconds that a server's page waits at most for what its pages had stored. */
const patience = 10_000

/**
 * What an origin's pages stored in the app's own session before they had a partition of their own, such as a letter that
 * isn't sent yet. It goes along with them, once.
 */
export function createMovedStorage({
  origin,
  folder,
  before,
  now,
  log,
}: {
  origin: string
  /** The partition's. */
  folder: string
  /** Opens a page in the app's own session, and one in the partition. */
  before(): EnginePage
  now(): EnginePage
  log: (line: string) => void
}) {
  const done = join(folder, 'Storage Moved')
  // This computer's own page may have been at that address, and its letters are for nobody else.
  let isDue = new URL(origin).hostname !== '127.0.0.1' && !existsSync(done)

  /** Whatever answers there is a document of that origin. The usual way to load leads to the partition, and runs scripts. */
  async function runAtOrigin(page: EnginePage, script: string) {
    const session = await page.session()
    await session.send('Emulation.setScriptExecutionDisabled', { value: true })
    const there = session.send('Page.navigate', { url: `${origin}/favicon.ico` })
    // A new page stands still until it knows where to.
    session.send('Runtime.runIfWaitingForDebugger')
    await there
    if ((await page.run('location.origin')) !== origin) throw new Error('its server sent no document')
    return page.run(script)
  }

  async function move() {
    const old = before()
    const pages = [old]
    try {
      const stored = await runAtOrigin(old, 'JSON.stringify(Object.entries(localStorage))')
      if (stored !== '[]') {
        const next = now()
        pages.push(next)
        const isNew = 'localStorage.getItem(name) === null'
        await runAtOrigin(
          next,
          `for (const [name, value] of ${stored}) if (${isNew}) localStorage.setItem(name, value)`,
        )
        await old.run('localStorage.clear()')
      }
      writeFileSync(done, '')
    } finally {
      for (const page of pages) if (page.alive()) page.close()
    }
  }

  /** Before a page of that origin loads a document there. */
  return (): Promise<unknown> | undefined => {
    if (!isDue) return undefined
    isDue = false
    const moved = move().catch((error) => log(`what pages of ${origin} had stored isn't there yet: ${error.message}`))
    return Promise.race([moved, sleep(patience, undefined, { ref: false })])
  }
}
