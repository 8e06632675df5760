import type { Desk } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { agrees } from '../../ground/agrees.ts'
import { activeRemote, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { withMicrophone } from '../environments/edits.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import type { KnownServers } from '../servers/known-servers.ts'

export type MicrophoneConsent = ReturnType<typeof createMicrophoneConsent>

/**
 * Asks whether a saved server's page may hear the person. A yes is saved with the place, a no holds until the app quits.
 * Where another server has the address in the next network, that yes wasn't for it, and the person is asked anew.
 */
export function createMicrophoneConsent({
  places,
  desk,
  mainWindow,
  servers,
  t,
}: {
  places: Pick<SavedPlaces, 'current' | 'persistEnvironments'>
  desk: Pick<Desk, 'ask'>
  mainWindow: () => AppWindow | undefined
  servers: Pick<KnownServers, 'hears' | 'mayHear' | 'letHear'>
  t: NativeText
}) {
  const underWay = new Map<string, Promise<void>>()
  const refused = new Set<string>()

  /** Over the next place's page, the question would seem to be about that one: it closes once its own page is left. */
  async function askWhileShown(entry: RemoteEntry) {
    const left = new AbortController()
    const off = mainWindow()?.page.on('navigated', ({ url }) => {
      if (URL.parse(url)?.origin !== entry.origin) left.abort()
    })
    await askFor(entry, left.signal).finally(off)
  }

  async function askFor({ id, name, origin, microphone }: RemoteEntry, left: AbortSignal) {
    if (microphone && (await servers.mayHear(origin))) return
    const isAllowed = await agrees(
      desk,
      {
        kind: 'question',
        message: t('native.dialog.mic.title', { name }),
        detail: t('native.dialog.mic.detail', { host: new URL(origin).host }),
        buttons: [t('native.dialog.mic.allow'), t('native.dialog.mic.deny')],
      },
      mainWindow(),
      left,
    )
    if (left.aborted) return
    const now = places.current()
    const isSaved = now.environments.some((entry) => isRemote(entry) && entry.id === id && entry.origin === origin)
    if (!isSaved) return
    if (!isAllowed) return void refused.add(origin)
    await servers.letHear(origin)
    places.persistEnvironments(withMicrophone(places.current(), id))
  }

  return {
    /** Settles once the person has answered; nothing when there is nothing to ask. */
    ask(origin: string): Promise<void> | undefined {
      const entry = activeRemote(places.current())
      if (entry?.origin !== origin || refused.has(origin)) return undefined
      if (entry.microphone && servers.hears(origin)) return undefined
      const ask = underWay.get(origin) ?? askWhileShown(entry).finally(() => underWay.delete(origin))
      underWay.set(origin, ask)
      return ask
    },
    /** Whether another server may have come to answer for the place on screen since the person's yes. */
    inDoubt(): boolean {
      const entry = activeRemote(places.current())
      return entry !== undefined && !servers.hears(entry.origin)
    },
    forget: (origin: string) => void refused.delete(origin),
  }
}
