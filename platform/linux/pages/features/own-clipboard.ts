import type { Surface } from '../../display/surface.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { justUsed } from './just-used.ts'
import { runInOwnWorld } from './own-world.ts'

/** What programs last copied in the pages of each session. */
const copied = new Map<string | undefined, string>()

interface Wish {
  readonly kind: 'copy' | 'cut' | 'paste'
  readonly text: string
}

/** The clipboard is the person's. A program that drives a page copies and pastes there by one of its own. */
export const ownClipboard = (host: FeatureHost): Feature => {
  const { page } = host
  const isUsed = justUsed(host)
  let surface: Surface | undefined
  page.onBody((body) => {
    surface = body.surface
  })
  return {
    operations: {},
    prepare(session) {
      if (!page.options.driven) return
      runInOwnWorld(session, 'clipboard', held, async (message, { id: uniqueContextId }) => {
        const { kind, text } = message as Wish
        const run = (expression: string) => session.send('Runtime.evaluate', { uniqueContextId, expression })
        await surface?.pressesTold()
        if (isUsed()) {
          await run('letClipboard(true)')
          const whole = await page.session()
          await whole.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [kind] })
          await run('letClipboard(false)')
        } else if (kind === 'paste') await run(`pasteCopied(${JSON.stringify(copied.get(page.partition()) ?? '')})`)
        else copied.set(page.partition(), text)
      })
    },
  }
}

// The page gets a copy of each event, with a clipboard that is nobody's.
const held = /* js */ `
let free = false
globalThis.letClipboard = (now) => {
  free = now
}
const fieldOf = () => {
  let field = document.activeElement
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement
  return field ?? document.body
}
const chosen = (field) =>
  typeof field.selectionStart === 'number'
    ? field.value.slice(field.selectionStart, field.selectionEnd)
    : getSelection().toString()
/** Whether the page leaves the rest to the engine. */
const passOn = (kind, clipboardData) =>
  fieldOf().dispatchEvent(new ClipboardEvent(kind, { clipboardData, bubbles: true, cancelable: true, composed: true }))
globalThis.pasteCopied = (text) => {
  const data = new DataTransfer()
  data.setData('text/plain', text)
  if (passOn('paste', data)) document.execCommand('insertText', false, text)
}
for (const kind of ['copy', 'cut', 'paste'])
  addEventListener(kind, (event) => {
    if (!event.isTrusted || free) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (kind === 'paste') return tell({ kind, text: '' })
    const data = new DataTransfer()
    const text = passOn(kind, data) ? chosen(fieldOf()) : data.getData('text/plain')
    tell({ kind, text })
    if (kind === 'cut') document.execCommand('delete')
  }, true)`
