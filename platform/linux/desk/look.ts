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
export const background = (dark: boolean) => (dark ? '#26282e' : '#ffffff')

const common = `
:root {
  color-scheme: light;
  --back: #ffffff; --side: #f4f5f7; --text: #1b1d22; --soft: #5c616c; --line: #dcdfe5; --field: #ffffff;
  --edge: #c5c9d2; --hover: #eceef2; --press: #e0e3e9; --accent: #2b63d9; --accent-hover: #2356c4;
  --accent-press: #1d49a9; --on-accent: #ffffff; --chosen: #dfe8fb; --ring: #7da2f0; --alarm: #b3261e;
}
@media (prefers-color-scheme: dark) {
  :root {
    color-scheme: dark;
    --back: #26282e; --side: #202227; --text: #eceef2; --soft: #a9aebb; --line: #3a3d46; --field: #1d1f24;
    --edge: #4c505b; --hover: #353841; --press: #40444e; --accent: #4178ea; --accent-hover: #5286f0;
    --accent-press: #3467d2; --on-accent: #ffffff; --chosen: #2e4371; --ring: #7da2f0; --alarm: #ff9c92;
  }
}
* { box-sizing: border-box; margin: 0; }
html, body { height: 100%; overflow: hidden; background: var(--back); }
body { font: 14px/1.45 system-ui, sans-serif; color: var(--text); cursor: default; user-select: none; }
svg { display: block; flex: none; }
[dir=auto] p, [dir=auto] .label { unicode-bidi: plaintext; }
button, input, select { font: inherit; color: inherit; }
button {
  min-width: 84px; min-height: 34px; padding: 6px 16px; border: 1px solid var(--edge); border-radius: 7px;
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
