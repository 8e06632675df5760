import type { MenuItem, MenuRole } from '../../desk.ts'
import type { Box, Point, Size } from '../../geometry.ts'
import { acceleratorHint } from './accelerators.ts'
import { html, Markup } from './look.ts'

/** The keys that carry out a role when its item names none. */
const roleKeys: { readonly [Role in MenuRole]?: string } = {
  undo: 'Ctrl+Z',
  redo: 'Ctrl+Shift+Z',
  cut: 'Ctrl+X',
  copy: 'Ctrl+C',
  paste: 'Ctrl+V',
  pasteAndMatchStyle: 'Ctrl+Shift+V',
  selectAll: 'Ctrl+A',
  reload: 'Ctrl+R',
  forceReload: 'Ctrl+Shift+R',
  toggleDevTools: 'Ctrl+Shift+I',
  resetZoom: 'Ctrl+0',
  zoomIn: 'Ctrl+Plus',
  zoomOut: 'Ctrl+-',
  togglefullscreen: 'F11',
  minimize: 'Ctrl+M',
  close: 'Ctrl+W',
  quit: 'Ctrl+Q',
}

export const acceleratorOf = ({ accelerator, role }: MenuItem) => accelerator ?? (role && roleKeys[role])

/** Whether the person can choose the item or open its menu. */
export const offers = (item: MenuItem | undefined) =>
  item !== undefined && item.kind !== 'separator' && item.enabled !== false

/** The row that a key leads to, past what can't be chosen and round at the ends; -1 when it leads nowhere. */
export function rowAfter(rows: readonly MenuItem[], from: number, key: string): number {
  const all = rows.map((_, index) => index)
  const next = [...all.slice(from + 1), ...all.slice(0, from + 1)]
  const found = (order: number[], start = '') =>
    order.find((index) => offers(rows[index]) && rows[index]?.label?.toLowerCase().startsWith(start)) ?? -1
  if (key === 'ArrowDown') return found(next)
  if (key === 'ArrowUp')
    return found([...all.slice(0, Math.max(from, 0)).reverse(), ...all.slice(Math.max(from, 0)).reverse()])
  if (key === 'Home') return found(all)
  if (key === 'End') return found(all.reverse())
  if (key.length > 1) return -1
  return found(next, key.toLowerCase())
}

/**
 * Where a menu of this size opens: below a point, or beside the row it belongs to, always on the screen. In languages that
 * are written leftward, that is on its left.
 */
export function menuPlace(size: Size, from: Point | Box, free: Box, isLeftward = false): Point {
  const right = free.x + free.width - size.width
  const bottom = free.y + free.height - size.height
  const within = (value: number, least: number, most: number) => Math.round(Math.max(least, Math.min(value, most)))
  if ('width' in from) {
    const [onLeft, onRight] = [from.x - size.width, from.x + from.width]
    const isOnLeft = isLeftward ? onLeft >= free.x : onRight > right
    const x = isOnLeft ? onLeft : onRight
    return { x: within(x, free.x, right), y: within(from.y, free.y, bottom) }
  }
  const y = from.y > bottom ? from.y - size.height : from.y
  return { x: within(from.x, free.x, right), y: within(y < free.y ? bottom : y, free.y, bottom) }
}

export function drawRows(rows: readonly MenuItem[]): Markup {
  const marks = rows.some(({ kind }) => kind === 'checkbox' || kind === 'radio')
  const icons = rows.some(({ icon }) => icon && !icon.empty())
  return html`<main role="menu" tabindex="-1">${rows.map((item, index) => {
    const { id, label, kind, checked, icon, items } = item
    if (kind === 'separator') return html`<hr>`
    const role = kind ? `menuitem${kind}` : 'menuitem'
    return html`<div role="${role}" tabindex="-1" data-row="${index}" data-id="${id ?? ''}" aria-disabled="${String(!offers(item))}" aria-checked="${kind ? String(checked === true) : ''}">
      ${marks && html`<span class="mark">${checked && (kind === 'radio' ? dot : tick)}</span>`}
      ${icons && html`<span class="icon">${icon && !icon.empty() && html`<img src="${icon.dataUrl()}" alt="">`}</span>`}
      <span class="label">${label}</span>
      ${items ? arrow : html`<span class="keys">${acceleratorHint(acceleratorOf(item) ?? '')}</span>`}
    </div>`
  })}</main>`
}

const sign = (drawing: string) =>
  new Markup(
    `<svg width="16" height="16" viewBox="0 0 16 16" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${drawing}</svg>`,
  )
const tick = sign('<path d="M3.5 8.5l3 3 6-7"/>')
const dot = sign('<circle cx="8" cy="8" r="3.5" fill="currentColor" stroke="none"/>')
const arrow = sign('<path d="M6.5 4l4 4-4 4"/>')

export const menuStyle = `
html, body { overflow: hidden; }
main {
  display: inline-block; width: max-content; min-width: 180px; padding: 5px; overflow-y: auto;
  border: 1px solid var(--edge); background: var(--back);
}
main > div { display: flex; align-items: center; gap: 8px; min-height: 30px; padding: 4px 10px; border-radius: 5px; }
.marked { background: var(--accent); color: var(--on-accent); }
[aria-disabled=true] { color: var(--soft); opacity: .6; }
.label { flex: 1; text-align: left; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
[dir=rtl] .label { text-align: right; }
[aria-disabled=true] > .label { white-space: normal; }
.keys { padding-inline-start: 28px; color: var(--soft); font-size: 13px; white-space: nowrap; unicode-bidi: plaintext; }
.keys:empty { padding: 0; }
.marked .keys { color: inherit; opacity: .85; }
.mark, .icon { width: 16px; height: 16px; flex: none; }
:focus-visible { outline: 0; }
img { width: 16px; height: 16px; object-fit: contain; }
main > div > svg { margin-inline: 20px -4px; }
[dir=rtl] main > div > svg { transform: scaleX(-1); }
hr { height: 1px; margin: 5px 8px; border: 0; background: var(--line); }
`
