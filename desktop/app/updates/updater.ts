import { createEmitter } from '../../../platform/emitter.ts'
import type { UpdateClient } from '../../../platform/updates.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import type { DesktopPrefs } from '../preferences/desktop-prefs.ts'
import type { InstallWay } from './install-ways.ts'
import { createQuietInstall, type QuietInstall } from './quiet-install.ts'
import type { QuietRecord } from './quiet-record.ts'
import type { QuietSignals } from './quiet-signals.ts'
import { UPDATE_TEXT } from './update-errors.ts'
import { createUpdaterCoordinator, type UpdaterCoordinator } from './updater-coordinator.ts'
import { patched, type UpdaterPatch, type UpdaterState } from './updater-state.ts'

const FIRST_CHECK_MS = 15_000
const CHECK_EVERY_MS = 3_600_000
const QUIET_LOOK_EVERY_MS = 30_000
/** So long, a server's page gets the answer that it had. */
const SERVER_PAGE_ASK_COOLDOWN_MS = 10_000

/** What pages are told: how the update stands, and what the person chose. */
interface UpdaterView extends UpdaterState {
  /** Whether the app looks for updates by itself. */
  readonly automatic: boolean
  /** Whether it will still be installed while nobody is here. */
  readonly installsByItself?: boolean
  /** The version that came so, until the person has read that. */
  readonly updated?: string
}

/** All that a server's page learns of this app's update. */
type ForServerPage = 'installing' | 'later' | 'downloading' | 'failed' | 'current' | 'unavailable'

const WORD: { readonly [Status in UpdaterState['status']]?: ForServerPage } = {
  downloading: 'downloading',
  preparing: 'downloading',
  installing: 'installing',
  error: 'failed',
}

/** Looks after the app's own update: it comes by itself, and the person says when it is installed. */
export function createUpdater({
  packaged,
  openClient,
  wayToInstall,
  prefs,
  quiet,
  confirmRestart,
  system = process.platform,
  clock = realClock,
  log,
}: {
  packaged: boolean
  openClient: () => Promise<UpdateClient>
  wayToInstall: (client: UpdateClient) => InstallWay
  prefs: Pick<DesktopPrefs, 'autoUpdates' | 'setAutoUpdates'>
  /** Only where an install asks nothing of the person. */
  quiet?: { readonly record: QuietRecord; readonly signals: QuietSignals } | undefined
  /** Asks the person on behalf of a server's page. */
  confirmRestart: (version: string, server: string) => Promise<boolean>
  system?: NodeJS.Platform
  clock?: Clock
  log: Log
}) {
  const events = createEmitter<{ state: UpdaterView }>()
  let state: UpdaterState = { status: 'idle' }
  let client: UpdateClient | undefined
  let coordinator: UpdaterCoordinator | undefined
  let asked: { readonly answer: Promise<ForServerPage>; settledAt?: number } | undefined

  let quietInstall: QuietInstall | undefined

  function view(): UpdaterView {
    const automatic = prefs.autoUpdates()
    const mayCome = quietInstall && automatic && state.status === 'downloaded'
    const updated = quiet?.record.updated()
    return {
      ...state,
      automatic,
      ...(mayCome && { installsByItself: quietInstall?.promises(state.version) }),
      ...(updated && { updated }),
    }
  }
  const tell = () => events.emit('state', view())
  function setState(patch: UpdaterPatch) {
    state = patched(state, patch)
    if (patch.status === 'error') quietInstall?.failed()
    tell()
  }
  const look = () => void (prefs.autoUpdates() && coordinator?.check())
  const lookQuietly = () => void (prefs.autoUpdates() && quietInstall?.look())
  function each(ms: number, run: () => void) {
    clock.after(ms, () => {
      each(ms, run)
      run()
    })
  }
  /** macOS takes in a download only while it would install that as the app ends. */
  const applyChoice = () => client?.installOnQuit(system === 'darwin' || prefs.autoUpdates())

  async function answerServerPage(server: string): Promise<ForServerPage> {
    if (!coordinator) return 'unavailable'
    if (state.status !== 'downloaded') await coordinator.check(true)
    if (state.status === 'downloaded') {
      // A command for the terminal stands in this app's own Settings.
      if (state.installMode === 'handoff') return 'later'
      if (!(await confirmRestart(state.version ?? '', server))) return 'later'
      // A newer release may have begun to take its place meanwhile.
      if (state.status === 'downloaded') void coordinator.install()
    }
    return WORD[state.status] ?? 'current'
  }

  return {
    view,
    /** Nothing where nobody brings updates. */
    state: () => (coordinator ? view() : undefined),
    onState: (listener: (view: UpdaterView) => void) => events.on('state', listener),
    /** Tells everybody how it stands, as when other pages may know. */
    tell,
    async start() {
      if (!packaged) return
      try {
        client = await openClient()
      } catch (error) {
        log(`no updates: ${(error as Error).message}`)
        return setState({ status: 'error', message: UPDATE_TEXT.unavailable, messageCode: 'unavailable' })
      }
      const way = wayToInstall(client)
      applyChoice()
      setState({ installMode: way.mode })
      coordinator = createUpdaterCoordinator(client, setState, {
        way,
        nativeStaging: system === 'darwin',
        clock,
        log,
      })
      clock.after(FIRST_CHECK_MS, look)
      each(CHECK_EVERY_MS, look)
      if (!quiet) return
      quietInstall = createQuietInstall({ ...quiet, updater: coordinator, log })
      each(QUIET_LOOK_EVERY_MS, lookQuietly)
      quiet.signals.watch(lookQuietly)
      tell()
    },
    /** What the person asks for. Settles once it is known whether there is a release. */
    check: async () => coordinator?.check(true),
    install: () => void coordinator?.install(),
    setAutomatic(on: boolean) {
      prefs.setAutoUpdates(on)
      applyChoice()
      tell()
      if (on) look()
      return view()
    },
    /** The person has read that the app updated itself. */
    seen() {
      if (!quiet?.record.updated()) return
      quiet.record.seen()
      tell()
    },
    /** A server's page asks for this app's update. However often it does, the person is asked once. */
    forServerPage(server: string): Promise<ForServerPage> {
      const { settledAt = clock.now() } = asked ?? {}
      if (asked && clock.now() - settledAt < SERVER_PAGE_ASK_COOLDOWN_MS) return asked.answer
      const ask: typeof asked = { answer: answerServerPage(server) }
      const settled = () => {
        ask.settledAt = clock.now()
      }
      ask.answer.then(settled, settled)
      asked = ask
      return ask.answer
    },
    /** How a new version comes with nobody at the computer. */
    unattended() {
      if (!coordinator) return 'none'
      if (quietInstall && prefs.autoUpdates()) return 'by-itself'
      return state.installMode === 'handoff' ? 'package' : 'restart'
    },
  }
}
export type Updater = ReturnType<typeof createUpdater>
