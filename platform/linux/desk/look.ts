/** Markup whose texts are escaped. Only `html` makes it. */
export class Markup {
  readonly text: string
  constructor(text: string) {
    this.text = text
  }
}

type Piece = Markup | readonly Markup[] | string | number | false | undefined

/** Writes markup: what is put into it shows as text, unless it is markup itself. `false` and `undefined` are nothing. */
export function html(parts: TemplateStringsArray, ...pieces: Piece[]): Markup {
  return new Markup(parts.reduce((text, part, index) => text + plain(pieces[index - 1]) + part))
}

function plain(piece: Piece): string {
  if (piece instanceof Markup) return piece.text
  if (typeof piece === 'object') return piece.map((one) => one.text).join('')
  if (piece === undefined || piece === false) return ''
  return String(piece).replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)
}

/**
 * An empty page with this style, to be drawn by its bridge. Nothing in it runs or loads. `direction` is that of its
 * language.
 */
export function blankPage(title: string, style: string, direction: string): string {
  const page = html`<!doctype html><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:"><title>${title}</title><style>${new Markup(common + style)}</style><body dir="${direction}"></body>`
  return `data:text/html;charset=utf-8,${encodeURIComponent(page.text)}`
}

/** What a window shows before its page does. */
export const background = (dark: boolean) => (dark ? '#1e1e1d' : '#ffffff')

/** The colours of the app's own pages. */
const common = `
:root {
  color-scheme: light;
  --back: #ffffff; --side: #f3f3f0; --text: #1d1d1b; --soft: #62625c; --line: #e2e2dd; --field: #ffffff;
  --edge: #d2d2cc; --hover: #f0f0ec; --press: #e4e4de; --accent: #28614f; --accent-hover: #33705d;
  --accent-press: #1f4e3f; --on-accent: #ffffff; --chosen: #dfece7; --ring: #28614f; --alarm: #a3281c;
}
@media (prefers-color-scheme: dark) {
  :root {
    color-scheme: dark;
    --back: #1e1e1d; --side: #1a1a19; --text: #ecece8; --soft: #a4a49c; --line: #333330; --field: #131313;
    --edge: #4b4b46; --hover: #2a2a29; --press: #363633; --accent: #7ac7b0; --accent-hover: #8cd2bd;
    --accent-press: #69b59f; --on-accent: #0f211b; --chosen: #213b33; --ring: #7ac7b0; --alarm: #ff9d8f;
  }
}
* { box-sizing: border-box; margin: 0; }
html, body { height: 100%; overflow: hidden; background: var(--back); }
body { font: 14px/1.45 system-ui, sans-serif; color: var(--text); cursor: default; user-select: none; }
svg { display: block; flex: none; }
[dir=auto] p, [dir=auto] .label { unicode-bidi: plaintext; }
button, input, select { font: inherit; color: inherit; }
button {
  min-width: 84px; min-height: 34px; padding: 6px 16px; border: 1px solid var(--edge); border-radius: 9px;
  background: var(--back); overflow-wrap: anywhere;
}
button:hover { background: var(--hover); }
button:active { background: var(--press); }
button.main { background: var(--accent); border-color: transparent; color: var(--on-accent); font-weight: 600; }
button.main:hover { background: var(--accent-hover); }
button.main:active { background: var(--accent-press); }
button:disabled { opacity: .45; pointer-events: none; }
:focus-visible { outline: 2px solid var(--ring); outline-offset: 2px; }
main:focus { outline: 0; }
::-webkit-scrollbar { width: 12px; }
::-webkit-scrollbar-thumb { background: var(--edge); border: 3px solid transparent; border-radius: 6px; background-clip: content-box; }
`
