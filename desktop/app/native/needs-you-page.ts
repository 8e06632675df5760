import { floatingLook } from './floating-look.ts'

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

// The widths are the window's to be, so that the box can be measured before the window follows it.
const style = `${floatingLook}
      :root { --first: light-dark(#1d1d1f, #f5f5f7); --on-first: light-dark(#ffffff, #1d1d1f); }
      main { width: 300px; border-radius: 18px; }
      main.open { width: 400px; }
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
