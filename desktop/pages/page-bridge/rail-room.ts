import type { BridgeWorld } from '../../../platform/hub.ts'
import type { DesktopFacts } from './page-facts.ts'

interface Sheet {
  replaceSync(rules: string): void
}
declare const CSSStyleSheet: new () => Sheet
declare const document: {
  readonly documentElement: { readonly style: { zoom: string } } | null
  adoptedStyleSheets: Sheet[]
}
declare const location: { readonly pathname: string }
declare const devicePixelRatio: number
declare const addEventListener: (name: string, run: () => void) => void

/** Moves every page over by the width of the window's rail beside it, at any zoom. */
export function leaveRoomForRail(shell: BridgeWorld, { ownPage, screenScale }: DesktopFacts) {
  // Pages that forbid style elements take a sheet of this kind.
  const sheet = new CSSStyleSheet()
  let written = ''
  let width = 0
  let framed = true

  const zoom = () => Math.round((devicePixelRatio / screenScale) * 10_000) / 10_000 || 1

  const layOut = () => {
    const rule = width && railRoomRule(Math.round((width / zoom()) * 100) / 100, framed)
    if (rule && rule !== written) {
      written = rule
      sheet.replaceSync(rule)
    }
    const sheets = document.adoptedStyleSheets
    if (sheets.includes(sheet) === Boolean(rule)) return
    document.adoptedStyleSheets = rule ? [...sheets, sheet] : sheets.filter((other) => other !== sheet)
  }

  shell.on('rail:beside', (told, drawn) => {
    width = typeof told === 'number' ? Math.min(Math.max(told, 0), 200) || 0 : 0
    framed = drawn !== false
    layOut()
  })
  onLayoutChange(layOut)

  // The rail's page shares the zoom of the other pages, and takes it back out to stay as wide as its strip.
  if (!ownPage || location.pathname !== '/rail') return
  onLayoutChange(() => {
    const factor = zoom()
    if (document.documentElement)
      document.documentElement.style.zoom = factor === 1 ? '' : String(Math.round(10_000 / factor) / 10_000)
  })
}

/** A change of zoom resizes the page too. */
export function onLayoutChange(run: () => void) {
  addEventListener('resize', run)
  addEventListener('DOMContentLoaded', run)
}

/**
 * The shadow gives the strip the colour of what lies next to it, also below a short page, and leaves the page its own
 * background.
 */
export function railRoomRule(room: number, framed: boolean): string {
  const ground = framed ? 'var(--color-frame, var(--color-panel))' : 'var(--color-panel)'
  return `:root {
    --rail-beside: ${room}px;
    min-height: 100vh !important;
    box-sizing: border-box !important;
    padding-left: ${room}px !important;
    box-shadow: inset ${room}px 0 0 ${ground} !important;
  }`
}
