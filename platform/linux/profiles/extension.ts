import { rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { EnginePage } from '../pages/engine-page.ts'

/** Follows from the key in its manifest. */
export const extensionId = 'gmobljdejnelokccnkfmohabplkkpeaa'

/**
 * For every start of the engine, whose own folder is given. By the second one it also runs where the person's own flags for
 * the browser turn extensions off.
 */
export function extensionFlags(folder: string, path = fileURLToPath(new URL('./extension', import.meta.url))) {
  const own = path.includes(',') ? withoutComma(folder, path) : path
  return [`--load-extension=${own}`, `--disable-extensions-except=${own}`]
}

/** The engine takes a path with one for several, and would go without the extension. */
function withoutComma(folder: string, path: string) {
  const link = join(folder, 'Extension')
  rmSync(link, { force: true })
  symlinkSync(path, link)
  return link
}

/** How long its page stays open for the next call. */
const idle = 30_000

/**
 * A small extension of our own, for what the engine's protocol can't do in every session: opening a site's permission,
 * and ending a download. Its one empty page is opened when there is something to do. In other pages it only takes peer
 * connections from sandboxed frames.
 */
export function createExtension({ openPage }: { openPage(): EnginePage }) {
  let desk: Promise<EnginePage> | undefined
  let closing: NodeJS.Timeout | undefined

  async function open() {
    const page = openPage()
    page.on('destroyed', () => {
      desk = undefined
    })
    await page.load(`chrome-extension://${extensionId}/page.html`)
    return page
  }

  return async (script: string): Promise<unknown> => {
    clearTimeout(closing)
    desk ??= open()
    try {
      return await (await desk).run(script)
    } catch (error) {
      desk = undefined
      throw error
    } finally {
      closing = setTimeout(async () => (await desk)?.close(), idle).unref()
    }
  }
}

export type Extension = ReturnType<typeof createExtension>
