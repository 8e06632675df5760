import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { FileState } from '../../desk.ts'
import type { Bus, Peer } from './bus.ts'
import { trash } from './trash.ts'

const fileManager: Peer = {
  service: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  face: 'org.freedesktop.FileManager1',
}
const openLimit = 10_000
/** Milliseconds in which a browser starts, and asks where a link leads. */
const browserStarts = 10_000

/** Hands links, files and folders to the programs that the person uses for them. */
export function createOpening({ bus, env }: { bus: Bus; env: NodeJS.ProcessEnv }) {
  const unfollowed = new Set<Promise<unknown>>()

  return {
    async openLink(url: string) {
      // Whole addresses begin with their scheme, so none can pass for an option.
      const { href, protocol } = new URL(url)
      const isWeb = protocol === 'http:' || protocol === 'https:'
      if (!isWeb) return handOver(href)
      const { address, followed } = await (await import('./secret-link.ts')).secretLink(href)
      const over = Promise.race([followed, sleep(browserStarts, undefined, { ref: false })])
      unfollowed.add(over)
      void over.then(() => unfollowed.delete(over))
      await handOver(address).catch((error) => {
        unfollowed.delete(over)
        throw error
      })
    },
    /** For the app's end, with which the way to a link that was clicked just before would be gone. */
    linksFollowed: () => Promise.all(unfollowed),
    async openPath(path: string) {
      const whole = resolve(path)
      if (!existsSync(whole)) return `${whole} does not exist`
      return handOver(whole).then(
        () => '',
        (error: Error) => error.message,
      )
    },
    reveal(path: string) {
      const whole = resolve(path)
      bus
        .call(fileManager, 'ShowItems', 'ass', [[pathToFileURL(whole).href], ''])
        .catch(() => handOver(dirname(whole)))
        .catch(() => {})
    },
    trash: (path: string, as?: FileState) =>
      trash(path, {
        as,
        home: join(env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'Trash'),
        uid: process.getuid?.() ?? 0,
        now: () => new Date(),
      }),
  }

  /** Some desktops run the browser inside this command, so one that is still running has found its program. */
  function handOver(target: string) {
    return new Promise<void>((settle, fail) => {
      const opener = spawn('xdg-open', [target], { env, stdio: 'ignore', detached: true })
      const limit = setTimeout(settle, openLimit).unref()
      opener.unref()
      opener.once('error', () => fail(new Error('this desktop has no way to open things')))
      opener.once('exit', (code) => {
        clearTimeout(limit)
        if (code === 0) settle()
        // People read this where they clicked.
        else fail(new Error(target.startsWith('http') ? 'No browser opened.' : 'No program opens this.'))
      })
    })
  }
}
