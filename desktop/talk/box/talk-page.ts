import { floatingLook } from '../../app/native/floating-look.ts'
import type { TalkState } from '../ask/talk-view.ts'

/** All that the box's page can do. */
export const talkBridge = `
  shell.expose('talk', {
    open: () => shell.tell('talk-panel:open'),
    dismiss: () => shell.tell('talk-panel:dismiss'),
  })`

/** In the person's language. */
export interface TalkDrawing {
  readonly state: TalkState
  readonly label: string
  readonly text: string
  /** What the button that closes the box is called. */
  readonly dismiss: string
  /** Without one, the system's. */
  readonly theme: 'light' | 'dark' | undefined
}

/** The box, with its picture as an address. It draws what it is told to, as plain text, and holds none of it. */
export const talkPageHtml = (picture: string) => `<!doctype html>
<html>
  <head>
    <meta charset="utf-8">
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">
    <title>Zelk</title>
    <style>${style}</style>
  </head>
  <body>
    <main>
      <div id="picture"><img src="${picture}" alt=""></div>
      <div id="said">
        <p id="label" dir="auto"></p>
        <p id="text" dir="auto" role="status"></p>
      </div>
      <button type="button" id="close">
        <svg viewBox="0 0 12 12" aria-hidden="true"><path d="M2 2l8 8M10 2l-8 8"/></svg>
      </button>
    </main>
    <script>${script}</script>
  </body>
</html>`

const script = `
      const [box, label, text, end] = ['main', '#label', '#text', '#close'].map((one) => document.querySelector(one))
      box.onclick = () => talk.open()
      end.onclick = (event) => {
        event.stopPropagation()
        talk.dismiss()
      }

      /** Answers how high the box is. */
      function draw(view) {
        document.documentElement.dataset.theme = view.theme ?? ''
        label.textContent = view.label
        text.textContent = view.text
        end.ariaLabel = view.dismiss
        box.className = 'shown ' + view.state
        return Math.ceil(box.getBoundingClientRect().height)
      }
      const fade = () => box.classList.remove('shown')
    `

const style = `${floatingLook}
      :root { --listens: light-dark(#3b6fd8, #7da2f0); --wrong: light-dark(#c62f2f, #ff8a80); }
      body { line-height: 1.4; }
      main {
        position: relative; display: flex; gap: 12px; min-height: 56px; padding: 14px 40px 14px 14px; border-radius: 16px;
        cursor: pointer;
      }
      #picture { position: relative; flex: none; width: 28px; height: 28px; }
      img { width: 28px; height: 28px; }
      .listening #picture::after {
        content: ''; position: absolute; inset: -3px; border: 2px solid var(--listens); border-radius: 50%;
        animation: pulse 1.4s infinite;
      }
      @keyframes pulse { from { transform: scale(.9); opacity: .8; } to { transform: scale(1.35); opacity: 0; } }
      @media (prefers-reduced-motion: reduce) { .listening #picture::after { animation: none; opacity: .7; } }
      #said { flex: 1; min-width: 0; align-self: center; }
      #label { font-weight: 600; }
      #label:empty, #text:empty { display: none; }
      #text {
        display: -webkit-box; overflow: hidden; -webkit-box-orient: vertical; -webkit-line-clamp: 10;
        color: var(--quiet); overflow-wrap: anywhere;
      }
      #label:not(:empty) + #text { margin-top: 2px; }
      .needs-you #label, .still-working #label { color: var(--waits); }
      .error #text { color: var(--wrong); }
      #close {
        position: absolute; top: 8px; right: 8px; display: grid; place-items: center; width: 24px; height: 24px;
        border-radius: 12px; color: var(--quiet);
      }
      #close:hover { background: var(--soft); color: var(--ink); }
      svg { width: 12px; height: 12px; fill: none; stroke: currentColor; stroke-width: 1.5; stroke-linecap: round; }
    `
