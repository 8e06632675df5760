import type { Desk } from '../../../platform/desk.ts'
import type { Hub, Sender } from '../../../platform/hub.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { agrees } from '../../ground/agrees.ts'
import { toldError } from '../../ground/full-disk.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import type { SecureCredentialStore } from './secure-credential-store.ts'

interface Needs {
  readonly store: Pick<SecureCredentialStore, 'unreadable' | 'moveAside'>
  readonly desk: Pick<Desk, 'ask'>
  readonly isQuitting: () => boolean
  readonly relaunch: () => void
  readonly appName: string
  readonly t: NativeText
  readonly log: (line: string) => void
}

type ResetOutcome = 'readable' | 'cancelled' | 'quitting' | 'failed' | 'reset'

/** The way out of saved keys that can't be read: Settings asks whether it is needed, and begins it. */
export function installCredentialStoreIpc({
  hub,
  guard,
  windowFor,
  ...needs
}: Needs & {
  readonly hub: Hub
  /** Lets this computer's own pages through. */
  readonly guard: Guard
  readonly windowFor: (from: Sender) => AppWindow | undefined
}) {
  const answer = (channel: string, run: (from: Sender) => unknown) => hub.answer(channel, guard(channel, run))
  answer('credential-store:unreadable', () => needs.store.unreadable())
  answer('credential-store:reset', (from) => resetUnreadableCredentials(needs, windowFor(from)))
}

/** Starts the app again without saved keys. The unreadable file is kept: the keyring may only have refused this once. */
async function resetUnreadableCredentials(
  { store, desk, isQuitting, relaunch, appName, t, log }: Needs,
  over: AppWindow | undefined,
): Promise<ResetOutcome> {
  if (!store.unreadable()) return 'readable'
  const isWanted = await agrees(
    desk,
    {
      message: t('native.dialog.resetSavedKeys.title'),
      detail: t('native.dialog.resetSavedKeys.detail', { app: appName }),
      buttons: [t('native.dialog.resetSavedKeys.button'), t('native.common.cancel')],
    },
    over,
  )
  if (!isWanted) return 'cancelled'
  // The keyring opened meanwhile.
  if (!store.unreadable()) return 'readable'
  // Nothing would start again.
  if (isQuitting()) return 'quitting'
  try {
    await store.moveAside()
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code !== 'ENOENT') {
      log(`saved keys reset failed: ${message}`)
      await desk.ask({
        kind: 'error',
        message: t('native.dialog.resetSavedKeys.failed'),
        detail: toldError(error, t),
        buttons: [t('native.common.ok')],
      })
      return 'failed'
    }
  }
  log('saved keys reset by the person: unreadable credential store moved aside, restarting')
  relaunch()
  return 'reset'
}
