import { randomUUID } from 'node:crypto'
import type { Desk } from '../../../platform/desk.ts'
import type { Profile } from '../../../platform/profiles.ts'
import type { MainWindow } from '../../app/main-window/main-window.ts'
import { agrees } from '../../ground/agrees.ts'
import { toldError } from '../../ground/full-disk.ts'
import { oneLine } from '../../ground/saved-places/cleaning.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { serverAt, withActive, withEnvironment } from '../environments/edits.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import type { ServerConnect } from '../servers/server-connect.ts'
import type { FoundServer } from '../servers/server-probe.ts'
import type { PlaceSwitch } from '../switching/place-switch.ts'
import { dropSignIn } from './drop-sign-in.ts'

interface Needs {
  readonly places: Pick<SavedPlaces, 'current' | 'persistEnvironments'>
  readonly desk: Pick<Desk, 'ask' | 'clipboard'>
  readonly mainWindow: Pick<MainWindow, 'current' | 'navigate'>
  readonly clicks: Pick<PlaceSwitch<unknown>, 'ask'>
  readonly connect: ServerConnect['connectAsking']
  /** Whether somebody else may answer at an address than the server at which the person is signed in. */
  readonly isStranger: (origin: string) => Promise<boolean>
  /** Whoever answers there now gets nothing that was made with that server, and has its name from now on. */
  readonly meetAnew: (found: FoundServer) => Promise<void>
  /** The person said yes to the one who answers at a saved place now. */
  readonly letIn: (id: string, found: FoundServer) => unknown
  /** It is on screen now: the next launch opens it as after a click on it. */
  readonly opened: (entry: RemoteEntry) => unknown
  /** The window's own. */
  readonly session: () => Pick<Profile, 'cookies' | 'clear'>
  readonly t: NativeText
}

/** Saves servers that the person has a link to, once they have said yes to the server by its name and address. */
export function createServerFromLink(needs: Needs) {
  const { places, desk, mainWindow, clicks, connect, isStranger, meetAnew, letIn, opened, session, t } = needs
  const addFromLink = (link: unknown, name?: unknown) => connect(link, name, { ask, open })

  async function ask({ origin, label, code, credential }: FoundServer): Promise<boolean> {
    const about = t(code || credential ? 'native.dialog.connect.withCode' : 'native.dialog.connect.noCode')
    return agrees(
      desk,
      {
        kind: 'question',
        message: t('native.dialog.connect.title', { host: label }),
        // A server calls itself whatever it likes.
        detail: `${origin}\n${about}`,
        buttons: [t('native.dialog.connect.button'), t('native.common.cancel')],
        preferred: 0,
      },
      mainWindow.current(),
    )
  }

  async function open(found: FoundServer, wanted?: unknown) {
    const { origin, label, code, credential } = found
    const secret = code ?? credential
    const id = serverAt(places.current(), origin)?.id ?? randomUUID()
    await clicks.ask(id, async () => {
      // The person lets the one who answers now in, but never with what the one before knew of them.
      if (await isStranger(origin)) {
        await meetAnew(found)
        await dropSignIn(origin, session(), { isStranger: true })
      }
      // Only now, since other places may have come or gone meanwhile.
      const saved = places.current()
      const name = oneLine(wanted) || serverAt(saved, origin)?.name || label
      const next = withEnvironment(saved, { origin, name }, () => id)
      const entry = serverAt(next, origin)
      if (!entry) throw new Error(`no address of a server: ${origin}`)
      places.persistEnvironments(withActive(next, entry.id))
      opened(entry)
      letIn(entry.id, found)
      // In the fragment, the code reaches neither a proxy nor a server's log.
      await mainWindow.navigate(secret ? `${origin}/pair#code=${encodeURIComponent(secret)}` : origin)
    })
  }

  return {
    addFromLink,
    /** Saves a server that the person has agreed to, and shows its pairing page. */
    openFound: open,
    /** For a person who has agreed to whoever answers at this address. */
    connectAnew: (origin: string, name: string) => connect(origin, name, { ask: async () => true, open }),
    /** True once the server is open. The person is told of a text that leads to none. */
    async addServerFromClipboard(): Promise<boolean> {
      let link = ''
      try {
        link = await desk.clipboard.readText()
        return await addFromLink(link)
      } catch (error) {
        // What is wrong with an empty field is no word for whoever has nothing copied.
        const why = link.trim() && `${toldError(error, t)}\n`
        await desk.ask(
          {
            kind: 'info',
            message: t('native.dialog.connectFailed.title'),
            detail: `${why}${t('native.dialog.connectFailed.detailOther')}`,
            buttons: [t('native.common.ok')],
          },
          mainWindow.current(),
        )
        return false
      }
    },
  }
}
export type ServerFromLink = ReturnType<typeof createServerFromLink>
