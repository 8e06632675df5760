import { statfs } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import type { EnginePage } from '../pages/engine-page.ts'
import type { KeptStorage } from './kept-storage.ts'

/** How often the disk is looked at, in milliseconds, and how often once it may soon be full. */
const [seldom, often] = [10_000, 1000]
/** Bytes that are left of a disk which takes no more, of one that has room again, and of one that may soon be full. */
const [full, roomy, low] = [2 ** 20, 2 * 2 ** 20, 2 ** 30]
/** How long a page may take to say what it stores. */
const patience = 3000

type StoringPage = Pick<EnginePage, 'run' | 'on' | 'reload' | 'partition'>

/** How much room the disk of a folder has. */
export async function freeBytes(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder)
  return bavail * bsize
}

/**
 * What pages store outlives a full disk, such as a letter that isn't sent yet. The engine would lose what they store then,
 * and all that comes later, too: it can't read on in its file where a write broke off.
 */
export function mendStored({
  folder,
  pages,
  storages,
  endEngine,
  free = freeBytes,
  log,
}: {
  folder: string
  pages: () => readonly StoringPage[]
  /** By partition, those in use. */
  storages: ReadonlyMap<string | undefined, KeptStorage>
  /** The next one is there at once, and its pages load again. */
  endEngine: () => void
  free?: typeof freeBytes
  log: (line: string) => void
}) {
  let wasFull = false
  lookIn(seldom)

  /** One look at a time: a disk that is away never answers, and each would take one of the few threads. */
  function lookIn(ms: number) {
    setTimeout(async () => {
      const room = await free(folder).catch(() => low)
      await look(room).catch((error) => log(`what pages store may not outlive a full disk: ${error.message}`))
      lookIn(room < low ? often : seldom)
    }, ms).unref()
  }

  async function look(room: number) {
    if (room < full) wasFull = true
    // Also where nobody saw it full: what pages store from now on would give way to what was kept, at the next start.
    const lost = [...storages.values()].some(({ isLost }) => isLost())
    if ((wasFull || lost) && room >= roomy) {
      wasFull = false
      if (lost) await carryOver()
      else for (const page of pages()) storeAnew(page).catch(() => {}) // Not every page can store something.
    }
    if (room < low) for (const { keep } of storages.values()) keep()
  }

  /** In another file of the engine's, which it begins after so much. */
  async function storeAnew(page: StoringPage) {
    const storage = storages.get(page.partition())
    const before = storage?.newest()
    for (let time = 0; time < 30 && storage?.newest() === before; time += 1) {
      await page.run(`localStorage.setItem('${much}', '${time % 10}'.repeat(200_000))`)
      await new Promise((written) => setTimeout(written, 1000).unref())
    }
    await page.run(change)
  }

  /** To an engine that writes to the disk again. */
  async function carryOver() {
    log('the engine keeps what pages store in memory alone: it starts anew')
    const ask = async (page: StoringPage) => {
      const stored = await Promise.race([page.run(read), sleep(patience, undefined, { ref: false })]).catch(() => {})
      return { page, stored }
    }
    const asked = await Promise.all(pages().map(ask))
    endEngine()
    for (const { page, stored } of asked) {
      if (typeof stored !== 'string') continue
      const off = page.on('finished', async () => {
        off()
        if (await page.run(`(${write})(${JSON.stringify(stored)}, () => ${read})`).catch(() => false)) page.reload()
      })
    }
  }
}

const read = 'JSON.stringify([location.origin, Object.entries(localStorage).sort()])'

/** Answers whether the page had begun with anything else. */
const write = /* js */ `(stored, now) => {
  const [origin, entries] = JSON.parse(stored)
  if (location.origin !== origin || stored === now()) return false
  localStorage.clear()
  for (const [name, value] of entries) localStorage.setItem(name, value)
  return true
}`

const much = 'room for letters'

/** Only changes are written, so each value changes for a moment, which no other script sees. */
const change = /* js */ `
localStorage.removeItem('${much}')
for (const [name, value] of Object.entries(localStorage)) {
  localStorage.setItem(name, value + ' ')
  localStorage.setItem(name, value)
}`
