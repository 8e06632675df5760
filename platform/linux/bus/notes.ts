import { pathToFileURL } from 'node:url'
import type { DBusError } from 'dbus-native'
import type { Note, NoteEvents, NoteText } from '../../desk.ts'
import { createEmitter, type Emitter } from '../../emitter.ts'
import type { Picture } from '../../pictures.ts'
import { type Bus, daemon, type Peer } from './bus.ts'

const server: Peer = {
  service: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  face: 'org.freedesktop.Notifications',
}
const largestPicture = 256
/** More than any note shows. A page can give one megabytes of text, at which the bus ends the app's connection. */
const longestText = 2000

/** Notes in the desktop's own corner. `entry` names the app's desktop entry, by which some desktops group them. */
export function createNotes({
  bus,
  app,
  entry,
  icon,
  mayComeForward = () => {},
}: {
  bus: Bus
  app: string
  entry: string
  icon: string
  /** Told of the token that some desktops give along with a click, for the window that it brings. */
  mayComeForward?: (token: string) => void
}) {
  /** Those on screen, by the service's numbers. */
  const there = new Map<unknown, Emitter<NoteEvents>>()
  let hears = false

  return {
    showsNotes: async () => (await abilities()) !== undefined,
    /** Undefined where notes can't be shown. */
    async note(text: NoteText): Promise<Note | undefined> {
      const can = await abilities()
      if (!can) return undefined
      hear()
      return show(text, can)
    },
  }

  /** Undefined where nobody shows notes. */
  async function abilities(): Promise<readonly unknown[] | undefined> {
    const answer = await bus.call(server, 'GetCapabilities').catch(() => undefined)
    return answer && (Array.isArray(answer[0]) ? answer[0] : [])
  }

  /** Once for all notes: the bus lets the app listen for only so many things, and a page can show notes without end. */
  function hear() {
    if (hears) return
    hears = true
    bus.hear(server, 'ActivationToken', ([about, token]) => {
      if (there.has(about)) mayComeForward(String(token))
    })
    bus.hear(server, 'ActionInvoked', ([about, action]) => {
      if (action === 'default') there.get(about)?.emit('click', undefined)
    })
    bus.hear(server, 'NotificationClosed', ([about]) => {
      const events = there.get(about)
      there.delete(about)
      events?.emit('closed', undefined)
    })
  }

  function show({ silent, picture, ...text }: NoteText, abilities: readonly unknown[]): Note {
    const [title, body] = [startOf(text.title), startOf(text.body)]
    const events = createEmitter<NoteEvents>()
    const actions = abilities.includes('actions') ? ['default', ''] : []
    const hints = [
      ['desktop-entry', ['s', entry]],
      ['urgency', ['y', 1]],
      ...(silent ? [['suppress-sound', ['b', true]]] : []),
      ...(picture && !picture.empty() ? [['image-data', ['(iiibiiay)', rows(picture)]]] : []),
    ]
    const content = markup.some((one) => abilities.includes(one)) ? escapeMarks(body) : breakMarks(body)

    const id = bus
      .call(server, 'Notify', 'susssasa{sv}i', [
        app,
        0,
        pathToFileURL(icon).href,
        breakMarks(title),
        content,
        actions,
        hints,
        -1,
      ])
      .then(
        ([number]) => {
          there.set(number, events)
          events.emit('shown', undefined)
          return number
        },
        (error: DBusError) => {
          // Without a sender nobody has answered, and in place of a service that is gone the bus itself does.
          const { sender = daemon.service } = error.reply ?? {}
          events.emit('failed', { reason: error.message, refused: sender !== daemon.service })
          return undefined
        },
      )

    return {
      close() {
        id.then((number) => {
          if (number !== undefined) bus.call(server, 'CloseNotification', 'u', [number]).catch(() => {})
        })
      },
      on: events.on,
    }
  }
}

const startOf = (text: string) => text.slice(0, longestText).toWellFormed()
/** Any of these says that the service reads a body as markup. Titles never are, by the rules. */
const markup = ['body-markup', 'body-hyperlinks', 'body-images']
/** Some services read markup where they shouldn't: an invisible sign behind the "<" keeps it a text for them too. */
const breakMarks = (text: string) => text.replace(/<(?=[a-z/!?])/gi, '<\u2060')
const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }
const escapeMarks = (text: string) => text.replace(/[&<>]/g, (mark) => marks[mark] ?? mark)

/** Width, height, bytes a row, whether it has alpha, bits and channels, then the bytes. */
function rows(picture: Picture) {
  const { width, height } = picture.size()
  const scale = Math.min(1, largestPicture / Math.max(width, height))
  const sized = picture.resize({ width: Math.round(width * scale), height: Math.round(height * scale) })
  const size = sized.size()
  return [size.width, size.height, size.width * 4, true, 8, 4, Buffer.from(sized.pixels())]
}
