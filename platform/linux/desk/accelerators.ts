/** A key event as far as a chord shows in it. */
interface KeyPress {
  readonly key: string
  readonly code: string
  readonly ctrlKey: boolean
  readonly altKey: boolean
  readonly shiftKey: boolean
  readonly metaKey: boolean
}

const modifiers: Readonly<Record<string, string>> = {
  commandorcontrol: 'ctrl',
  cmdorctrl: 'ctrl',
  control: 'ctrl',
  ctrl: 'ctrl',
  alt: 'alt',
  option: 'alt',
  shift: 'shift',
  super: 'meta',
  meta: 'meta',
  command: 'meta',
  cmd: 'meta',
}

const keys: Readonly<Record<string, string>> = {
  plus: '+',
  space: ' ',
  return: 'enter',
  esc: 'escape',
  up: 'arrowup',
  down: 'arrowdown',
  left: 'arrowleft',
  right: 'arrowright',
}

const order = ['ctrl', 'alt', 'shift', 'meta']

/** One spelling for each chord, such as "ctrl+shift+n"; undefined for what isn't one. */
export function chordOf(accelerator: string): string | undefined {
  const parts = accelerator.toLowerCase().replace(/\+\+$/, '+plus').split('+')
  const last = parts.pop()?.trim()
  const held = parts.map((part) => modifiers[part.trim()])
  if (!last || modifiers[last] || held.includes(undefined)) return undefined
  return [...order.filter((name) => held.includes(name)), keys[last] ?? last].join('+')
}

/**
 * The chords that a key event can stand for, the likeliest first. A letter counts by its place where the layout has no
 * Latin ones, and a sign both with and without the Shift that types it. Runs inside pages too, so it uses nothing else
 * of this file.
 */
export function chordsOf(press: KeyPress): string[] {
  const held = (shift: boolean) =>
    [press.ctrlKey && 'ctrl+', press.altKey && 'alt+', shift && 'shift+', press.metaKey && 'meta+']
      .filter(Boolean)
      .join('')
  const key = press.key.toLowerCase()
  const sign = key.length === 1 && !/[a-z0-9]/.test(key)
  const signs: Record<string, string> = {
    Minus: '-',
    Equal: '=',
    Comma: ',',
    Period: '.',
    Slash: '/',
    Backslash: '\\',
    Semicolon: ';',
    Quote: "'",
    Backquote: '`',
    BracketLeft: '[',
    BracketRight: ']',
  }
  const found = [held(press.shiftKey) + key]
  if (!sign) return found
  if (press.shiftKey) found.push(held(false) + key)
  const placed = signs[press.code] ?? press.code.match(/^(?:Key|Digit)(.)$/)?.[1]?.toLowerCase()
  if (placed && (press.shiftKey || key > '~')) found.push(held(press.shiftKey) + placed)
  return found
}

const shown: Readonly<Record<string, string>> = {
  ctrl: 'Ctrl',
  alt: 'Alt',
  shift: 'Shift',
  meta: 'Super',
  ' ': 'Space',
  arrowup: '↑',
  arrowdown: '↓',
  arrowleft: '←',
  arrowright: '→',
  escape: 'Esc',
  delete: 'Del',
  pageup: 'Page Up',
  pagedown: 'Page Down',
}

/** The chord as a menu shows it, such as "Ctrl+Shift+N"; "" for what isn't one. */
export function acceleratorHint(accelerator: string): string {
  const chord = chordOf(accelerator)
  if (!chord) return ''
  const parts = chord.endsWith('++') ? [...chord.slice(0, -2).split('+'), '+'] : chord.split('+')
  return parts.map((part) => shown[part] ?? part.charAt(0).toUpperCase() + part.slice(1)).join('+')
}
