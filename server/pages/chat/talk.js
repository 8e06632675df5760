import { h } from '../shared/elements.js'
import { AT_ONCE_MS, ask, oneAtATime } from '../shared/server.js'
import { computerCard } from './computer-card.js'
import { halfWritten, message, waits } from './messages.js'
import { unsent } from './unsent.js'

const PAGE = 50
/** Fewer come where they are very long. */
const areOlder = ({ messages, more }) => messages.length === PAGE || (more && messages.length > 0)

/** The rows of a conversation: the newest at once, older ones as the person scrolls up to them. */
export function createTalk({ bot, thread, at, welcome, goOn, answered, stands = () => {} }) {
  let rows = []
  let wasRead = false
  let busy = false
  let writing = ''
  let place
  let computerAsk
  const top = h('div')
  const list = h('div', { role: 'list' })
  const coming = h('div')
  const element = h(
    'div',
    { class: 'talk', tabindex: 0, role: 'region', 'aria-label': `Messages with ${bot.name}` },
    h('div', {}, top, list, coming),
  )
  const nearTop = new IntersectionObserver(([{ isIntersecting }]) => isIntersecting && readOlder(), {
    root: element,
    rootMargin: '1000px',
  })

  const left = new AbortController()
  async function read(query) {
    try {
      const route = `GET ${at}/api/threads/${encodeURIComponent(thread)}/messages?count=${PAGE}${query}`
      const answer = await ask(route, undefined, left.signal, AT_ONCE_MS)
      // Another place may send any number, and the page would draw them for minutes.
      return { ...answer, messages: answer.messages.slice(-PAGE) }
    } catch (error) {
      // One that nobody has written in isn't there yet.
      if (error.status === 404 || left.signal.aborted) return { messages: [] }
      throw error
    }
  }
  const drawn = (some, before) =>
    some.map((row, index) => message(row, { before: some[index - 1] ?? before, bot: bot.name, at }))

  function drawComing() {
    const waiting = unsent().filter((one) => one.thread === thread && !rows.some(({ id }) => id === one.id))
    const mine = waiting.map((one) => ({ ...one, role: 'user', at: undefined }))
    const hadKeyboard = coming.contains(document.activeElement)
    coming.replaceChildren(...drawn(mine), ...comingFrom())
    if (!rows.length && !mine.length) coming.replaceChildren(welcome)
    // What the bot asked for is on its way.
    if (hadKeyboard) goOn()
  }

  function comingFrom() {
    if (busy || writing) return [halfWritten(writing)]
    if (computerAsk) return [computerCard({ ...computerAsk, at })]
    return place ? [waits(bot.name, place)] : []
  }

  const refresh = oneAtATime(async () => {
    const answer = await read('')
    const { messages, busy: atIt = false, waitsFor } = answer
    const known = messages.findIndex(({ id }) => id === rows.at(-1)?.id)
    const fresh = messages.slice(known + 1)
    // The first answer can be there before anything else was.
    const isNews = wasRead && (known >= 0 || !rows.length)
    wasRead = true
    // Another path is shown since a message was edited, or too much was written to join it on.
    if (known < 0) {
      rows = []
      list.replaceChildren()
    }
    list.append(...drawn(fresh, rows.at(-1)))
    rows.push(...fresh)
    busy = atIt
    place = waitsFor
    computerAsk = answer.computerAsk
    if (fresh.some(({ role }) => role === 'bot')) writing = ''
    drawComing()
    const answers = fresh.filter(({ role }) => role === 'bot')
    if (isNews && answers.length) answered(answers)
    stands({ working: busy, preview: rows.at(-1)?.text })
    if (known < 0 && areOlder(answer)) nearTop.observe(top)
  })

  const readOlder = oneAtATime(async () => {
    nearTop.unobserve(top)
    const [first] = rows
    const answer = await read(`&before=${encodeURIComponent(first.id)}`)
    if (rows[0] !== first) return
    rows.unshift(...answer.messages)
    list.prepend(...drawn(answer.messages))
    // Observed anew, it tells at once whether there is still room above.
    if (areOlder(answer)) nearTop.observe(top)
  })

  return {
    element,
    refresh,
    drawComing,
    /** What the bot has written of its answer so far. */
    write(text) {
      writing = text
      drawComing()
    },
    toEnd: () => element.scrollTo({ top: 0 }),
    /** The page can ask a few things at a time, and a place that hangs would keep it from all others. */
    close() {
      nearTop.disconnect()
      left.abort()
      for (const picture of element.querySelectorAll('img')) picture.removeAttribute('src')
    },
  }
}
