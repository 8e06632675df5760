import type { ContextMenu } from '../../../pages.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { runInOwnWorld } from './own-world.ts'

/**
 * Tells of the right clicks that a page leaves to the app. The engine's own menu never opens.
 * The engine tells nobody which words it finds misspelled, so none is ever reported.
 */
export const contextMenu = ({ page, events }: FeatureHost): Feature => ({
  operations: {},
  prepare(session) {
    runInOwnWorld(session, 'contextMenu', clicked, (message, from) => {
      const frame = page.frame(from.frame)
      if (!frame) return
      const found = message as Omit<ContextMenu, 'frame' | 'misspelled' | 'suggestions'>
      const zoom = page.zoom()
      events.emit('context-menu', {
        ...found,
        x: Math.round(found.x / zoom),
        y: Math.round(found.y / zoom),
        frame,
        misspelled: '',
        suggestions: [],
      })
    })
  },
})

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

addEventListener('contextmenu', (event) => {
  if (!event.isTrusted) return
  event.preventDefault()
  event.stopImmediatePropagation()
  const path = event.composedPath()
  if (!path[0].dispatchEvent(new PointerEvent('contextmenu', event))) return

  const elements = path.filter((node) => node instanceof Element)
  const element = elements[0] ?? document.documentElement
  const link = elements.find((each) => each.matches('a[href], area[href]'))
  const media = mediaOf(element)
  const selection = getSelection().toString()
  const editable = isEditable(element)
  const can = (command) => document.queryCommandEnabled(command)
  tell({
    x: event.screenX - screenX,
    y: event.screenY - screenY,
    link: typeof link?.href === 'string' ? link.href : '',
    linkText: link?.textContent.trim() ?? '',
    media,
    source: media === 'none' ? '' : element.currentSrc || element.src || '',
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
