import type { Desk } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { activeRemote, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { withMicrophone } from '../environments/edits.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

export type MicrophoneConsent = ReturnType<typeof createMicrophoneConsent>

/** Asks whether a saved server's page may hear the person. A yes is saved with the place, a no holds until the app quits. */
export function createMicrophoneConsent({
  places,
  desk,
  mainWindow,
  t,
}: {
  places: Pick<SavedPlaces, 'current' | 'persistEnvironments'>
  desk: Pick<Desk, 'ask'>
  mainWindow: () => AppWindow | undefined
  t: NativeText
}) {
  const underWay = new Map<string, Promise<void>>()
  const refused = new Set<string>()

  async function askFor({ id, name, origin }: RemoteEntry) {
    const pressed = await desk.ask(
      {
        kind: 'question',
        message: t('native.dialog.mic.title', { name }),
        detail: t('native.dialog.mic.detail', { host: new URL(origin).host }),
        buttons: [t('native.dialog.mic.allow'), t('native.dialog.mic.deny')],
        preferred: 1,
        cancel: 1,
      },
      mainWindow(),
    )
    const now = places.current()
    const isSaved = now.environments.some((entry) => isRemote(entry) && entry.id === id && entry.origin === origin)
    if (!isSaved) return
    if (pressed === 0) places.persistEnvironments(withMicrophone(now, id))
    else refused.add(origin)
  }

  return {
    /** Settles once the person has answered; nothing when there is nothing to ask. */
    ask(origin: string): Promise<void> | undefined {
      const entry = activeRemote(places.current())
      if (entry?.origin !== origin || entry.microphone || refused.has(origin)) return undefined
      const ask = underWay.get(origin) ?? askFor(entry).finally(() => underWay.delete(origin))
      underWay.set(origin, ask)
      return ask
    },
    forget: (origin: string) => void refused.delete(origin),
  }
}
