import type { Desk, Question } from '../../desk.ts'
import { html, Markup } from './look.ts'
import type { OpenSheet } from './sheet.ts'

/** Asks the person a question in a box of its own, over a window or in the middle of the screen. */
export function createBoxes({ openSheet, appName }: { openSheet: OpenSheet; appName: string }) {
  const open = new Set<Promise<number>>()
  const ask: Desk['ask'] = (question, over, signal) => {
    const closed = question.cancel ?? -1
    if (signal?.aborted) return Promise.resolve(closed)
    const box = openSheet({ title: question.title || appName, style, content: drawBox(question), over })
    signal?.addEventListener('abort', box.close)
    const pressed = new Promise<number>((settle, fail) => {
      box.hear('press', (index) => settle(Number(index)))
      box.gone.then(() => settle(closed), fail)
    })
    const answer = pressed.finally(() => {
      open.delete(answer)
      signal?.removeEventListener('abort', box.close)
      box.close()
    })
    open.add(answer)
    return answer
  }
  return { ask, asking: () => (open.size ? Promise.allSettled(open) : undefined) }
}

function drawBox({ kind, message, detail, buttons, preferred = 0, cancel }: Question): Markup {
  // The way out stands first and the preferred button last, where this desktop's people look for them.
  const place = (index: number) => (index === cancel ? 0 : index === preferred ? 2 : 1)
  const order = buttons.map((_, index) => index).sort((a, b) => place(a) - place(b))
  return html`<main role="alertdialog" aria-labelledby="message" aria-describedby="detail">
    <section>
      ${icons[kind]}
      <div class="words">
        <h1 id="message">${message}</h1>
        ${detail && html`<p id="detail">${detail}</p>`}
      </div>
    </section>
    <footer>${order.map((index) =>
      index === preferred
        ? html`<button class="main" data-first data-press="${index}">${buttons[index]}</button>`
        : html`<button data-press="${index}">${buttons[index]}</button>`,
    )}</footer>
  </main>`
}

const icon = (colour: string, shape: string, sign: string) =>
  new Markup(
    `<svg width="40" height="40" viewBox="0 0 40 40" fill="none" stroke-linecap="round" stroke-linejoin="round" stroke-width="3" aria-hidden="true"><path fill="${colour}" d="${shape}"/><path stroke="#fff" d="${sign}"/></svg>`,
  )
const round = 'M20 2a18 18 0 1 0 0 36a18 18 0 1 0 0-36Z'

const icons: { readonly [Kind in Question['kind']]: Markup } = {
  info: icon('#3a7d68', round, 'M20 18.5V28M20 12v.01'),
  question: icon('#3a7d68', round, 'M15 15.2c.3-2.8 2.4-4.2 5-4.2s5 1.6 5 4.2c0 3.4-5 3.9-5 7.8M20 28.5v.01'),
  warning: icon(
    '#c97a06',
    'M16.6 4.6a4 4 0 0 1 6.8 0l14 25.4a4 4 0 0 1-3.5 6H6.1a4 4 0 0 1-3.5-6Z',
    'M20 14v9.5M20 29.5v.01',
  ),
  error: icon('#cf352b', round, 'M14.5 14.5l11 11M25.5 14.5l-11 11'),
}

const style = `
main {
  display: inline-flex; flex-direction: column; gap: 22px; padding: 24px; overflow-y: auto;
  width: max-content; min-width: min(380px, var(--widest)); max-width: min(500px, var(--widest)); max-height: var(--highest);
}
section { display: flex; gap: 18px; min-height: 40px; overflow-y: auto; }
.words { flex: 1; min-width: 0; display: flex; flex-direction: column; gap: 8px; }
h1, #detail { white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; cursor: text; overflow-y: auto; }
h1 { font-size: 16px; line-height: 1.35; font-weight: 650; max-height: 160px; }
.words > * { flex: none; }
h1:only-child { margin: auto 0; }
#detail { color: var(--soft); max-height: 220px; }
@media (min-device-height: 700px) { #detail { max-height: 420px; } }
footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 10px; }
`
