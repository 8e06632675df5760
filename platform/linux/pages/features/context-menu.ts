import { type ContextMenu, emptySpot } from '../../../pages.ts'
import type { Press, Surface } from '../../display/surface.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { runInOwnWorld } from './own-world.ts'

type Found = Omit<ContextMenu, 'frame' | 'insists' | 'misspelled' | 'suggestions'>

/** By so many right clicks in a row, so many pixels and milliseconds apart at most, the person shows that they got nothing. */
const insisting = { clicks: 3, pixels: 9, ms: 5_000 }
/** For how many milliseconds they then wait for what the page has there. */
const patience = 500

/**
 * Tells of the right clicks that a page leaves to the app, and of those by which the person insists: the way back to their
 * bots can stand in that menu alone, so whatever the page does, it comes.
 * The engine tells nobody which words it finds misspelled, so none is ever reported.
 */
export const contextMenu = ({ page, events }: FeatureHost): Feature => {
  let surface: Surface | undefined
  let last = { x: 0, y: 0, at: Number.NEGATIVE_INFINITY, count: 0 }
  /** Whether they insist, and got nothing yet. */
  let waiting: NodeJS.Timeout | undefined
  /** Whether the page's word on their last click comes too late. */
  let late = false

  page.onBody((body) => {
    surface = body.surface
    surface.onPress((press) => {
      clearTimeout(waiting)
      late = false
      waiting = insists(press) ? setTimeout(open, patience).unref() : undefined
    })
  })

  return {
    operations: {},
    prepare(session) {
      runInOwnWorld(session, 'contextMenu', clicked, async (message, from) => {
        await surface?.pressesTold().catch(() => {})
        const frame = page.frame(from.frame)
        const found = message as Found
        if (!frame || late || (found.refused && !waiting)) return
        const zoom = page.zoom()
        const spot = { ...found, x: Math.round(found.x / zoom), y: Math.round(found.y / zoom) }
        events.emit('context-menu', { ...emptySpot, ...spot, frame, insists: waiting !== undefined })
        clearTimeout(waiting)
        waiting = undefined
      })
    },
  }

  function insists({ x, y, right }: Press) {
    const at = performance.now()
    const isNear = Math.hypot(x - last.x, y - last.y) < insisting.pixels && at - last.at < insisting.ms
    last = { x, y, at, count: right ? (isNear ? last.count : 0) + 1 : 0 }
    return last.count >= insisting.clicks
  }

  function open() {
    late = true
    events.emit('context-menu', { ...emptySpot, frame: page.main, insists: true, refused: true })
  }
}

// The engine opens its menu unless the event is refused, and a page may keep the event from whoever comes last. So the
// first to see it refuses it, gives the page a copy, and learns from that what the page thinks.
const clicked = /* js */ `
const textFields = /^(text|search|url|tel|email|password|number|date|time|month|week|datetime-local)$/
const isEditable = (element) =>
  element.isContentEditable ||
  ((element.localName === 'textarea' || (element.localName === 'input' && textFields.test(element.type))) &&
    !element.disabled && !element.readOnly)
const mediaOf = (element) =>
  element.localName === 'img' || element.type === 'image' ? 'image'
  : ['video', 'audio', 'canvas'].includes(element.localName) ? element.localName
  : 'none'

// The app never hears of a click that comes with hundreds of megabytes.
const brief = (text) => text.length > 3e7 ? '' : text

// A form has its fields in place of what it can do by their names.
const { dispatchEvent, matches } = Element.prototype

addEventListener('contextmenu', (event) => {
  if (!event.isTrusted) return
  event.preventDefault()
  event.stopImmediatePropagation()
  const path = event.composedPath()
  const refused = !dispatchEvent.call(path[0], new PointerEvent('contextmenu', event))

  const elements = path.filter((node) => node instanceof Element)
  const element = elements[0] ?? document.documentElement
  const link = elements.find((each) => matches.call(each, 'a[href], area[href]'))
  const media = mediaOf(element)
  const selection = brief(getSelection().toString())
  const editable = isEditable(element)
  // A document that isn't HTML, such as a drawing, refuses to be asked.
  const can = (command) => document instanceof HTMLDocument && document.queryCommandEnabled(command)
  tell({
    refused,
    x: event.screenX - screenX,
    y: event.screenY - screenY,
    link: typeof link?.href === 'string' ? brief(link.href) : '',
    media,
    source: media === 'none' ? '' : brief(element.currentSrc || element.src || ''),
    hasPicture: media === 'canvas' || (media === 'image' && element.naturalWidth !== 0),
    selection,
    editable,
    can: {
      undo: can('undo'),
      redo: can('redo'),
      cut: editable && can('cut'),
      copy: can('copy'),
      paste: editable,
      pasteAndMatchStyle: editable,
      delete: editable && can('delete'),
      selectAll: can('selectAll'),
    },
  })
}, true)`
