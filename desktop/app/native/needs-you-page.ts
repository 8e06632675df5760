/** What the pill's page can tell, and all it can do. */
export const needsYouBridge = `
  shell.expose('needsYou', {
    act: (id, action) => shell.tell('needs-you-pill:act', id, action),
    toggle: () => shell.tell('needs-you-pill:toggle'),
    fold: () => shell.tell('needs-you-pill:fold'),
    hover: (inside) => shell.tell('needs-you-pill:hover', inside === true),
  })`

/** The capsule, and the card that opens under it. The page draws a view when it is told to, and holds none. */
export const needsYouPillHtml = () => `<!doctype html>
<html>
  <head>
    <meta charset="utf-8">
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">
    <title>Marlzelk</title>
    <style>${style}</style>
  </head>
  <body>
    <main>
      <button type="button" id="capsule"><i></i><span id="summary" dir="auto"></span><b id="count"></b></button>
      <section id="card">
        <h1 id="title" dir="auto"></h1>
        <p id="from" dir="auto"></p>
        <div id="answers"></div>
      </section>
    </main>
    <script>${script}</script>
  </body>
</html>`

const script = `
      const [box, capsule, card, answers] = ['main', '#capsule', '#card', '#answers'].map((one) => document.querySelector(one))
      const write = (id, text) => { document.getElementById(id).textContent = text }
      const button = (label, kind, click) => {
        const made = document.createElement('button')
        Object.assign(made, { type: 'button', textContent: label, title: label, className: kind, dir: 'auto', onclick: click })
        return made
      }
      capsule.onclick = () => needsYou.toggle()
      document.documentElement.onpointerenter = () => needsYou.hover(true)
      document.documentElement.onpointerleave = () => needsYou.hover(false)

      /** Answers how high the box is. */
      function draw(view, open) {
        const { id, actions } = view
        document.documentElement.dataset.theme = view.theme === 'light' ? 'light' : 'dark'
        write('summary', view.summary)
        write('count', view.count)
        write('title', view.title)
        write('from', view.from)
        const answer = (action) => () => needsYou.act(id, action)
        answers.replaceChildren(
          ...actions.map((each, index) => button(each.label, index ? '' : 'first', answer(each.id))),
          document.createElement('span'),
          button(view.dismiss, 'link', () => needsYou.fold()),
          ...(actions.some((each) => each.id === 'open') ? [] : [button(view.open, 'link', answer('open'))]),
        )
        card.hidden = !open
        capsule.ariaExpanded = String(open)
        box.className = open ? 'open shown' : 'shown'
        return Math.ceil(box.getBoundingClientRect().height)
      }
      const fade = () => box.classList.remove('shown')
    `

// The widths are the window's to be, so that the box can be measured before the window follows it. The ground stays
// when the rest fades: not every desktop lets the eye through a window.
const style = `
      :root {
        --ground: #1d1d1f; --edge: #ffffff24; --ink: #f5f5f7; --quiet: #a1a1a8; --soft: #ffffff17; --softer: #ffffff26;
        --first: #f5f5f7; --on-first: #1d1d1f; --waits: #f5a623;
        color-scheme: dark; background: transparent;
      }
      :root[data-theme=light] {
        --ground: #ffffff; --edge: #0000001f; --ink: #1d1d1f; --quiet: #6c6c73; --soft: #0000000d; --softer: #0000001a;
        --first: #1d1d1f; --on-first: #ffffff; --waits: #d97706;
        color-scheme: light;
      }
      * { box-sizing: border-box; margin: 0; }
      [hidden] { display: none !important; }
      body { overflow: hidden; font: 13px/18px system-ui, sans-serif; color: var(--ink); cursor: default; user-select: none; }
      main { width: 300px; overflow: hidden; border: 1px solid var(--edge); border-radius: 18px; background: var(--ground); }
      main.open { width: 400px; }
      main > * { opacity: 0; transition: opacity 160ms; }
      main.shown > * { opacity: 1; }
      @media (prefers-reduced-motion: reduce) { main > * { transition: none; } }
      button { border: 0; background: none; color: inherit; font: inherit; }
      button:focus-visible { outline: 2px solid #7da2f0; outline-offset: -2px; }
      #capsule { display: flex; align-items: center; gap: 9px; width: 100%; height: 34px; padding: 0 9px 0 14px; text-align: start; }
      #capsule:hover { background: var(--soft); }
      i { flex: none; width: 8px; height: 8px; border-radius: 50%; background: var(--waits); }
      #summary, #from { overflow: hidden; white-space: nowrap; text-overflow: ellipsis; }
      #summary { flex: 1; font-weight: 500; }
      b {
        flex: none; min-width: 20px; padding: 0 6px; border-radius: 9px; background: var(--softer);
        font-size: 11px; font-weight: 600; text-align: center; font-variant-numeric: tabular-nums;
      }
      #card { padding: 6px 14px 12px; }
      h1 {
        display: -webkit-box; overflow: hidden; -webkit-box-orient: vertical; -webkit-line-clamp: 3;
        font-size: 13px; font-weight: 600; overflow-wrap: anywhere;
      }
      #from { margin-top: 2px; color: var(--quiet); }
      #from:empty { display: none; }
      #answers { display: flex; flex-wrap: wrap; gap: 6px; margin-top: 10px; }
      #answers span { flex: 1; }
      #answers button {
        max-width: 170px; height: 28px; padding: 0 12px; overflow: hidden; border-radius: 14px; background: var(--soft);
        font-weight: 500; white-space: nowrap; text-overflow: ellipsis;
      }
      #answers button:hover { background: var(--softer); }
      #answers .first { background: var(--first); color: var(--on-first); }
      #answers .first:hover { background: var(--first); opacity: .86; }
      #answers .link { padding: 0 6px; background: none; color: var(--quiet); }
      #answers .link:hover { background: none; color: var(--ink); }
    `
