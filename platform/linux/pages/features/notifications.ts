import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { Note, NoteText } from '../../../desk.ts'
import type { Page } from '../../../pages.ts'
import type { Picture } from '../../../pictures.ts'
import type { Engine } from '../../engine/engine.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import type { ScriptWorld } from '../script-worlds.ts'
import { createNoteLimit } from './note-limit.ts'
import { runInOwnWorld } from './own-world.ts'

const told = v.variant('what', [
  v.object({
    what: v.literal('show'),
    id: v.number(),
    title: v.string(),
    body: v.string(),
    silent: v.boolean(),
    /** A data address; empty without one. */
    icon: v.string(),
  }),
  v.object({ what: v.literal('close'), id: v.number() }),
])

export interface NoteNeeds {
  readonly note: (text: NoteText) => Promise<Note | undefined>
  readonly picture: (address: string) => Picture
  /** Shows the window that a page stands in, wherever it is. */
  readonly bringBack: (page: Page) => void
}

/**
 * Shows a page's notifications as the app's own notes. The engine's would bear its name, the page's address and a
 * button that leads nowhere. Those of service workers remain the engine's: only it can wake a worker for a click.
 */
export const notifications =
  ({ note, picture, bringBack, engine }: NoteNeeds & { readonly engine: Pick<Engine, 'root'> }) =>
  ({ page }: FeatureHost): Feature<Pick<Page, 'countNote'>> => {
    const limit = createNoteLimit({ engine, page })
    return {
      operations: { countNote: limit.take },
      prepare(session, kind) {
        if (kind === 'page') limit.watch(session)
        const notes = new Map<string, Note>()
        const way = randomUUID()
        session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${inPage})('${way}')`,
          runImmediately: true,
        })
        runInOwnWorld(session, 'notifications', `const way = '${way}'\n${between}`, (message, from) => {
          const read = v.safeParse(told, message)
          if (!read.success) return
          const key = `${from.id} ${read.output.id}`
          if (read.output.what === 'close') notes.get(key)?.close()
          else if (!limit.take()) tell(from, read.output.id, 'error')
          else show(read.output, from).catch(() => tell(from, read.output.id, 'error'))
        })

        async function show({ id, icon, ...text }: v.InferOutput<(typeof told)['options'][0]>, from: ScriptWorld) {
          const shown = await note({ ...text, ...(icon && { picture: picture(icon) }) })
          if (!shown) return tell(from, id, 'error')
          const key = `${from.id} ${id}`
          notes.set(key, shown)
          shown.on('shown', () => tell(from, id, 'show'))
          shown.on('failed', () => tell(from, id, 'error'))
          shown.on('click', () => {
            if (page.alive()) bringBack(page)
            tell(from, id, 'click')
          })
          shown.on('closed', () => {
            notes.delete(key)
            tell(from, id, 'close')
          })
        }

        function tell({ id: uniqueContextId }: ScriptWorld, id: number, event: string) {
          const expression = `tellNote(${id}, '${event}')`
          // The click counts as the person's own act in the page. A document that is gone hears nothing.
          session.send('Runtime.evaluate', { uniqueContextId, expression, userGesture: event === 'click' })
        }
      },
    }
  }

/** Takes the place of the engine's own `Notification`, which keeps its permission and all that it is asked about. */
const inPage = /* js */ `(way) => {
  const Native = globalThis.Notification
  if (!Native) return
  const { parse, stringify } = JSON
  const there = new Map()
  let last = 0
  // Unlike the window's, its listeners stay where a page calls "document.open()".
  const { navigation } = globalThis
  const tell = (message) => void navigation.dispatchEvent(new CustomEvent(way, { detail: stringify(message) }))

  navigation.addEventListener(way + '-back', (event) => {
    event.stopImmediatePropagation()
    const [id, name] = parse(event.detail)
    const note = there.get(id)
    if (name === 'close' || name === 'error') there.delete(id)
    note?.dispatchEvent(new Event(name, { cancelable: name === 'click' }))
  })

  const make = (_, given, target) => {
    if (!given.length) return Reflect.construct(Native, given, target) // which says what is wrong
    const note = Reflect.construct(EventTarget, [], target)
    const plain = { dir: 'auto', lang: '', body: '', tag: '', icon: '', badge: '', data: null, silent: null, requireInteraction: false }
    const facts = { title: given[0] + '' }
    for (const name in plain) facts[name] = given[1]?.[name] ?? plain[name]
    for (const name of ['body', 'tag']) facts[name] += ''
    if (facts.icon) facts.icon = new URL(facts.icon, document.baseURI).href
    for (const name in facts) Object.defineProperty(note, name, { value: facts[name], enumerable: true })
    for (const name of ['show', 'click', 'close', 'error']) {
      let handler = null
      note.addEventListener(name, (event) => handler?.call(note, event))
      const set = (run) => { handler = typeof run === 'function' ? run : null }
      Object.defineProperty(note, 'on' + name, { get: () => handler, set, enumerable: true })
    }
    last += 1
    const id = last
    note.close = () => tell({ what: 'close', id })
    if (facts.tag) for (const other of there.values()) if (other.tag === facts.tag) other.close()
    there.set(id, note)
    const { title, body, icon, silent } = facts
    tell({ what: 'show', id, title, body, icon, silent: silent === true })
    return note
  }
  globalThis.Notification = new Proxy(Native, { construct: make })
  Native.prototype.constructor = globalThis.Notification
}`

/** Runs out of the page's reach, where what the engine says of the permission is true. */
const between = /* js */ `
const drawn = async (address) => {
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.src = address
  await image.decode()
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 128
  canvas.getContext('2d').drawImage(image, 0, 0, 128, 128)
  return canvas.toDataURL('image/png')
}
navigation.addEventListener(way, async ({ detail }) => {
  const message = JSON.parse(detail)
  if (message.what === 'close') return tell(message)
  if (Notification.permission !== 'granted') return setTimeout(tellNote, 0, message.id, 'error')
  tell({ ...message, icon: message.icon ? await drawn(message.icon).catch(() => '') : '' })
})
globalThis.tellNote = (id, name) =>
  void navigation.dispatchEvent(new CustomEvent(way + '-back', { detail: JSON.stringify([id, name]) }))`
