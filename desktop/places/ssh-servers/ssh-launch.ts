import type { Desk, Question } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, dayClock, isWithin } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { type EnvironmentEntry, isRemote, LOCAL_ID, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { succeeds } from '../../ground/steps.ts'
import type { NativeWords } from '../../ground/words/native-text.ts'
import type { LaunchFallback, launchFallbackFile } from './launch-fallback.ts'
import { connectingPage, unreachablePage } from './launch-pages.ts'
import type { SshTunnels, TunnelsView } from './ssh-tunnels.ts'

const LAUNCH_WAIT_MS = 15_000
/** After that, the person has settled here. */
const AUTO_RETURN_MS = 600_000
const SHOWING_EVERY_MS = 5_000

/**
 * Takes a new window to a server behind a tunnel, which is still opening then. One that doesn't answer in time gives way to
 * this computer until it does: soon after, the window goes back by itself, later the person is asked.
 */
export function createSshLaunch({
  tunnels,
  entries,
  activeId,
  showingLocal,
  switchTo,
  desk,
  parent,
  words,
  store,
  clock = dayClock,
  log,
}: {
  tunnels: Pick<SshTunnels, 'ready' | 'view'>
  entries: () => readonly EnvironmentEntry[]
  /** The place on screen. */
  activeId: () => string
  /** Whether the window shows this computer's own page, and no screen of My Cloud's. */
  showingLocal: () => boolean
  /** As a click on the place does. It tells the person by itself why that failed. */
  switchTo: (id: string) => Promise<unknown>
  desk: Pick<Desk, 'ask'>
  parent: () => AppWindow | undefined
  words: Pick<NativeWords, 't' | 'language'>
  store: ReturnType<typeof launchFallbackFile>
  clock?: Clock
  log: Log
}) {
  const { t } = words
  let fallback = store.read()
  /** One of an earlier launch is always asked about. */
  let isOfThisLaunch = false
  let boxes = new AbortController()
  /** Those whose question, or what came of it, is open. A line that comes and goes never stacks another one. */
  let asking: AbortController | undefined
  /** It stayed on a page that says why, since this computer couldn't open either. */
  let stranded: { readonly window: AppWindow; readonly entry: RemoteEntry } | undefined
  let callOff = () => {}

  const isUp = (id: string) => tunnels.view()[id]?.state === 'up'
  const load = (window: AppWindow, address: string) => succeeds(window.page.load(address))

  function keep(next: LaunchFallback | undefined) {
    fallback = next
    store.write(next)
  }

  function forget() {
    callOff()
    boxes.abort()
    boxes = new AbortController()
    asking = undefined
    isOfThisLaunch = false
    keep(undefined)
  }

  /** Answers the button, or nothing where the box can't be shown or nobody needs it any more. */
  async function ask(question: Question): Promise<number | undefined> {
    const { signal } = boxes
    const pressed = await desk.ask(question, parent(), signal).catch(() => undefined)
    return signal.aborted ? undefined : pressed
  }

  async function fallBack(window: AppWindow, entry: RemoteEntry) {
    const { id, name } = entry
    const state = tunnels.view()[id]?.state
    const reason = t(`native.sshLaunch.reason.${state === 'noServer' || state === 'down' ? state : 'slow'}`, { name })
    const seconds = LAUNCH_WAIT_MS / 1_000
    log(`ssh launch: ${id} didn't answer in ${seconds} s (${state ?? 'no tunnel'}); This computer until it does`)
    await succeeds(switchTo(LOCAL_ID))
    if (activeId() !== LOCAL_ID) {
      log(`ssh launch: the switch to This computer didn't happen (on ${activeId()})`)
      if (!isWaiting(window, entry)) return
      stranded = { window, entry }
      await load(window, unreachablePage({ name, reason }, words))
      return
    }
    isOfThisLaunch = true
    keep({ id, chose: false, at: clock.now() })
    void tellWhy(entry, reason)
    look()
  }

  async function tellWhy({ id, name }: RemoteEntry, reason: string) {
    const pressed = await ask({
      kind: 'warning',
      message: t('native.dialog.unreachable.title', { name }),
      detail: t('native.sshLaunch.fellBack', { reason, name }),
      buttons: [t('native.common.ok'), t('native.sshLaunch.stay')],
      preferred: 0,
      cancel: 0,
    })
    if (pressed === 1 && fallback?.id === id) keep({ ...fallback, chose: true })
  }

  /** The server may answer again. */
  function look() {
    callOff()
    if (!fallback || !isUp(fallback.id)) return
    const { id, chose, at } = fallback
    const entry = entries().find((saved) => saved.id === id)
    if (!isRemote(entry) || !entry.ssh || activeId() !== LOCAL_ID) return forget()
    if (!showingLocal()) {
      callOff = clock.after(SHOWING_EVERY_MS, look)
      return
    }
    if (isOfThisLaunch && !chose && isWithin(AUTO_RETURN_MS, at, clock.now())) {
      log(`ssh launch: ${id} answers again; back to it`)
      forget()
      void succeeds(switchTo(id))
    } else if (!asking) void offerBack(entry)
  }

  async function offerBack({ id, name }: RemoteEntry) {
    const mine = boxes
    asking = mine
    const pressed = await ask({
      kind: 'info',
      message: t('native.sshLaunch.back', { name }),
      buttons: [t('native.sshLaunch.switchBack', { name }), t('native.sshLaunch.notNow')],
      preferred: 0,
      cancel: 1,
    })
    if (mine.signal.aborted || fallback?.id !== id) return
    if (pressed !== 0) return forget()
    if (isUp(id) && activeId() === LOCAL_ID) {
      forget()
      await succeeds(switchTo(id))
      return
    }
    keep({ ...fallback, chose: true })
    await ask({ kind: 'info', message: t('native.sshLaunch.dropped', { name }), buttons: [t('native.common.ok')] })
    if (mine.signal.aborted) return
    asking = undefined
    // It can have come back while that was read.
    look()
  }

  return {
    /** For a new window on such a place. */
    async open(window: AppWindow, entry: RemoteEntry) {
      await load(window, connectingPage(entry.name, words))
      const isThere = await tunnels.ready(entry.id, LAUNCH_WAIT_MS)
      // The person can have gone elsewhere, and come back by a click.
      if (!isWaiting(window, entry)) return
      if (isThere) await load(window, entry.origin)
      else await fallBack(window, entry)
    },
    tunnelsChanged(view: TunnelsView) {
      if (stranded && view[stranded.entry.id]?.state === 'up') {
        const { window, entry } = stranded
        stranded = undefined
        if (isWaiting(window, entry)) void load(window, entry.origin)
      }
      look()
    },
    /** The person went elsewhere: nobody waits for the server any more. */
    placeChanged(id: string | undefined) {
      if (fallback && id !== undefined && id !== LOCAL_ID) forget()
    },
    pending: () => fallback && { ...fallback },
  }

  /** Whether a window still shows a page that stands in for the server, or nothing yet. */
  function isWaiting(window: AppWindow, { id }: RemoteEntry) {
    return window.alive() && activeId() === id && /^(data:|$)/.test(window.page.url())
  }
}
