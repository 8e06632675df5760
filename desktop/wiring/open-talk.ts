import { watch } from 'node:fs'
import type { Desk } from '../../platform/desk.ts'
import { type Sending, send } from '../ground/requests.ts'
import { runSteps } from '../ground/steps.ts'
import { createTalkServer, type TalkChat } from '../talk/ask/talk-server.ts'
import { createTalkSession } from '../talk/ask/talk-session.ts'
import { createTalkPanel } from '../talk/box/talk-panel.ts'
import type { Speech } from '../talk/speech/speech.ts'
import { createTalkShortcut } from '../talk/talk-shortcut.ts'
import type { Everywhere } from './everywhere.ts'

/** The way of an ask: a key, the box, and the person's own bot on this computer. */
export function openTalk({
  shell,
  appWindows,
  localServer,
  mainWindow,
  switching,
  lease,
  preferences,
  isRemoteClient,
  icon,
  reveal,
  openChat,
  speech,
  voiceInUse,
  standIn,
  theme,
  t,
  log,
}: Everywhere & {
  reveal: () => void
  openChat: (link: string) => unknown
  speech: Speech
  /** Whether a page has the microphone. */
  voiceInUse: () => boolean
  /** A file that is written to as often as somebody presses the key. */
  standIn: string | undefined
  theme: 'light' | 'dark' | undefined
}) {
  const { windows, desk, life, profiles } = shell
  const { packaged } = life.facts
  /** Whoever calls these takes no errors. */
  const logged = (name: string, run: () => void) => () => runSteps([{ name: `talk ${name} failed`, run }], log)
  const panel = createTalkPanel({
    windows,
    setAside: appWindows.setAside,
    icon,
    onOpen: logged('open', () => session.open()),
    onDismiss: logged('dismiss', () => session.leave()),
    theme,
    t,
  })
  const atPage = (route: string, init: Partial<Sending>) =>
    send(new URL(route, mainWindow.localOrigin()).href, { fetch: profiles.get().fetch, ...init })
  const session = createTalkSession({
    speech,
    server: createTalkServer({
      // In a development run, the page leads on to its own server.
      request: packaged ? localServer.request : atPage,
      preferences,
      serverKey: () => (packaged ? lease.dir() : mainWindow.localOrigin()) ?? 'local',
      starting: () => !localServer.server.ready,
    }),
    panel,
    voiceInUse,
    held: () => shortcut.held(),
    openChat(chat) {
      if (chat) openChat(linkTo(chat))
      else reveal()
    },
  })
  const shortcut = createTalkShortcut({
    claimShortcut: standIn ? keyAt(standIn) : desk.claimShortcut,
    preferences,
    // Bots that live elsewhere don't hear what is said here.
    available: () =>
      !isRemoteClient() && switching.home.current().kind === 'computer' && !switching.clean.marker().frozen,
    onPress: logged('press', session.press),
  })
  return { panel, session, shortcut }
}

const linkTo = ({ botId, threadId }: TalkChat) =>
  `marlzelk://thread/${encodeURIComponent(threadId)}?bot=${encodeURIComponent(botId)}`

const keyAt =
  (file: string): Desk['claimShortcut'] =>
  (_, run) => {
    const watcher = watch(file, { persistent: false }, run)
    return () => watcher.close()
  }
