import { join } from 'node:path'
import { realClock } from '../../ground/clock.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { activeRemote } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { openPasses } from '../../moves/cloud-send/passes.ts'
import { unsentAttachments } from '../../moves/cloud-send/unsent-attachments.ts'
import { createHomeHere } from '../../moves/one-home/home-here.ts'
import { createLastInput } from '../../moves/one-home/last-input.ts'
import { moveFile } from '../../moves/one-home/move-file.ts'
import { showsThisComputer } from '../../places/switching/shown-page.ts'
import type { Everywhere } from '../everywhere.ts'

/** What this computer answers within, unless a request asks for much work. */
const LOCAL_MS = 30_000
/** Most bots are home by then. Where it takes longer, My Cloud opens until they are. */
const COMING_MS = 60_000

export interface LeavingHomeNeeds extends Everywhere {
  readonly phone: () => {
    /** Whether the person's phones reach this computer. */
    paired(): Promise<boolean>
    /** They do again, once its bots are back. */
    start(): Promise<void>
  }
}

/** This computer as the home that all its bots leave, wherever they go. */
export function openLeavingHome(given: LeavingHomeNeeds) {
  const { shell, path, places, defaultDir, localServer, mainWindow, switching, t, log } = given
  const { life, power } = shell
  const { clean } = switching
  const request = clean.realCopy(localServer.request)
  /** The person looks at a place that is neither My Cloud nor this computer. */
  function isElsewhere() {
    const place = activeRemote(places.current())
    return place !== undefined && !place.home && !switching.home.isMyCloud(place.origin)
  }

  return {
    file: (name: string) => moveFile({ path: path(name), log }),
    request,
    /** For what a send reads here. */
    source: {
      ask: (route: string, { method, timeoutMs = LOCAL_MS }: { method: string; timeoutMs?: number }) =>
        request(route, { method, silenceMs: timeoutMs, wholeMs: timeoutMs }),
      async secret(what: Parameters<typeof localServer.secret>[0]) {
        // Another workspace has keys of its own.
        if (!clean.ownCopy()) throw new Error(t('native.home.ownCopyNotRunning'))
        return localServer.secret(what)
      },
      passes: openPasses(jsonFile(join(defaultDir, 'desktop-passes.json'))),
    },
    unsent: () =>
      unsentAttachments(shell.profiles.get(), mainWindow.localOrigin()).catch((error) => {
        log(`unsent letters go without their attachments: ${reasonOf(error)}`)
        return []
      }),
    /** What every move of all bots asks of this computer. */
    needs: {
      local: createHomeHere({ request, holding: clean.holding }),
      ownCopy: clean.ownCopy,
      async ownCopyBack({ comingHome }: { readonly comingHome: boolean }) {
        const { home, clicks } = switching
        if (await localServer.busy().catch(() => null)) return
        // A workspace that the person clicked on may open only much later, once the one before has no work left.
        if (clicks.target()) return
        // The copy whose bots live elsewhere is never shown.
        const isShown = showsThisComputer(mainWindow.current())
        if (isShown) await home.leave({ comingHome })
        await clean.leave({ background: true })
        if (isShown && comingHome) realClock.after(COMING_MS, () => void (home.saysComing() && home.show('cloud')))
        else if (isShown) void home.show('cloud')
      },
      lastInput: createLastInput({ page: () => mainWindow.current()?.page }),
      idle() {
        const seconds = power.idle()
        return seconds === undefined ? undefined : seconds * 1_000
      },
      phone: { paired: () => given.phone().paired(), start: () => given.phone().start() },
      version: life.facts.version,
      openHome() {
        void switching.followBots().catch((error) => log(`one home: their new home not shown (${reasonOf(error)})`))
      },
      /** Whoever looks at another place, or is on the way to one, stays there. */
      async openLocal() {
        await switching.clicks.idle()
        // Only just home, the window may still take this computer for a copy that was left behind.
        await switching.home.refresh()
        if (isElsewhere()) return
        await switching.toThisComputer().catch((error) => log(`one home: this computer not shown (${reasonOf(error)})`))
      },
      /** Another place that is on screen opens again with the app. */
      async restart() {
        if (!isElsewhere()) switching.hereNext()
        await switching.home.closing()
        mainWindow.relaunch()
      },
    },
  }
}
