import type { Desk } from '../../../platform/desk.ts'
import type { Profile } from '../../../platform/profiles.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { agrees } from '../../ground/agrees.ts'
import type { Log } from '../../ground/log.ts'
import { send } from '../../ground/requests.ts'
import {
  type EnvironmentEntry,
  isRemote,
  type LocalEntry,
  type RemoteEntry,
} from '../../ground/saved-places/environments.ts'
import { runSteps } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { withoutEnvironment } from '../environments/edits.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import { pageSettled } from '../switching/place-switch.ts'
import type { Switching } from '../switching/switching.ts'
import { dropSignIn } from './drop-sign-in.ts'
import type { MicrophoneConsent } from './microphone-consent.ts'
import type { PurgeRefusal } from './purge-folder.ts'

type ForgetAnswer = { readonly ok: true } | { readonly ok: false; readonly error: PurgeRefusal }

interface Needs {
  readonly places: SavedPlaces
  readonly desk: Pick<Desk, 'ask'>
  readonly mainWindow: () => AppWindow | undefined
  /** The window's own session. */
  readonly session: () => Pick<Profile, 'fetch' | 'cookies' | 'clear'>
  readonly purgeFolder: (entry: LocalEntry) => Promise<PurgeRefusal | undefined>
  /** Ends what the place may do on this computer. */
  readonly stopSharing: (entry: EnvironmentEntry) => unknown
  readonly microphone: Pick<MicrophoneConsent, 'forget'>
  /** The person's home may have been on that server. */
  readonly lookAtHome: () => unknown
  /** Takes the window back to this computer. */
  readonly toThisComputer: Switching['toThisComputer']
  readonly t: NativeText
  readonly log: Log
}

/** Takes a place off the list, at the person's word. A server keeps running, with all that is on it. */
export function createForgetPlace(needs: Needs) {
  const { places, desk, mainWindow, session, purgeFolder, stopSharing, microphone, toThisComputer, t, log } = needs

  const isOnScreen = (id: string) => places.current().activeId === id
  const find = (id: string) => places.current().environments.find((entry) => entry.id === id)

  async function forgetFolder(folder: LocalEntry, purge: boolean): Promise<ForgetAnswer> {
    const refusal = isOnScreen(folder.id) ? 'active' : purge && (await purgeFolder(folder))
    if (refusal) return { ok: false, error: refusal }
    if (await remove(folder)) await leave()
    return { ok: true }
  }

  async function forgetServer(
    server: RemoteEntry,
    { confirmed, isGone }: { confirmed: boolean; isGone: boolean },
  ): Promise<ForgetAnswer | undefined> {
    if (!confirmed && !(await personAgrees(server))) return undefined
    const { id, origin, ssh } = server
    if (!find(id)) return undefined
    // The tunnel to a server closes once it is off the list, and its port is anybody's.
    const signedOutFirst = isGone || (ssh && (await signOut(origin)))
    const wasOnScreen = await remove(server)
    microphone.forget(origin)
    runSteps([{ name: 'own home', run: needs.lookAtHome }], log)
    if (wasOnScreen) {
      await leave()
      // A page that is signed out while it is there takes the window back, to sign in.
      await pageSettled(mainWindow())
    }
    const signedOut = signedOutFirst ?? (await signOut(origin))
    await clearStorage(origin)
    if (!signedOut) await tellOfSession()
    return { ok: true }
  }

  /** Answers whether the place was on screen. */
  async function remove(entry: EnvironmentEntry): Promise<boolean> {
    await stopSharing(entry)
    const wasOnScreen = isOnScreen(entry.id)
    places.persistEnvironments(withoutEnvironment(places.current(), entry.id))
    return wasOnScreen
  }

  const leave = () => toThisComputer().catch((error) => log(`forget environment: ${error.message}`))

  const personAgrees = ({ name }: RemoteEntry) =>
    agrees(
      desk,
      {
        message: t('native.dialog.removeServer.title', { name }),
        detail: t('native.dialog.removeServer.detail'),
        buttons: [t('native.dialog.removeServer.button'), t('native.common.cancel')],
      },
      mainWindow(),
    )

  async function signOut(origin: string): Promise<boolean> {
    try {
      const { ok, status } = await send(`${origin}/api/auth/logout`, {
        fetch: session().fetch,
        credentials: 'include',
        method: 'POST',
        headers: { origin },
        wholeMs: 5_000,
      })
      if (!ok) throw new Error(`HTTP ${status}`)
      return true
    } catch (error) {
      log(`forget server: logout skipped (${(error as Error).message})`)
      return false
    }
  }

  async function clearStorage(origin: string) {
    try {
      await dropSignIn(origin, session())
    } catch (error) {
      log(`forget server: storage clear failed: ${(error as Error).message}`)
    }
  }

  const tellOfSession = () =>
    desk.ask(
      {
        kind: 'warning',
        message: t('native.dialog.forgotten.title'),
        detail: t('native.dialog.forgotten.detail'),
        buttons: [t('native.common.ok')],
      },
      mainWindow(),
    )

  /** Answers nothing when there is no such place, or the person keeps it. */
  return async function forgetEnvironment(
    id: string,
    {
      purge = false,
      confirmed = false,
      isGone = false,
    }: {
      /** Deletes a folder's data too. */
      readonly purge?: boolean
      /** The person was asked already. */
      readonly confirmed?: boolean
      /** The server was removed: there is nobody to sign out from, and whoever answers at its address is a stranger. */
      readonly isGone?: boolean
    } = {},
  ): Promise<ForgetAnswer | undefined> {
    const entry = find(id)
    if (!entry) return undefined
    return isRemote(entry) ? forgetServer(entry, { confirmed, isGone }) : forgetFolder(entry, purge)
  }
}
export type ForgetEnvironment = ReturnType<typeof createForgetPlace>
