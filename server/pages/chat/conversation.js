import { back, h, own } from '../shared/elements.js'
import { listenAnew } from '../shared/server.js'
import { avatar } from './avatar.js'
import { beginning } from './messages.js'
import { createPictures } from './pictures.js'
import { createTalk } from './talk.js'
import { deliver, draft, draftPictures, keepDraft, unsent, write } from './unsent.js'

/**
 * One conversation with a bot, and the place to write. `at` is where another place's server is reached from here, and
 * `sent` hears when it has taken all that was written; `stands`, after each change, whether the bot works and what was said
 * last. `change` opens what the person may change about the bot.
 */
export function createConversation({ bot, thread, at = '', sent = () => {}, stands, change }) {
  const heading = own('')
  const beside = h('button', { class: 'quiet', hidden: true })
  const line = own('')
  const said = h('p', { class: 'unseen', role: 'status' })
  const trouble = h('p', { class: 'trouble', role: 'alert' })
  const pictures = createPictures({
    thread,
    at,
    trouble: (text) => trouble.replaceChildren(text),
    goOn: () => input.focus(),
  })
  const take = (event, data) => pictures.take(data) && event.preventDefault()
  const input = h('textarea', {
    rows: 1,
    dir: 'auto',
    placeholder: `Write to ${bot.name}`,
    'aria-label': `Write to ${bot.name}`,
    oninput: () => keepDraft(thread, input.value),
    onpaste: (event) => hasWords(event.clipboardData) || take(event, event.clipboardData),
    onkeydown(event) {
      if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
      event.preventDefault()
      send(input.value)
    },
  })
  const talk = createTalk({
    bot,
    thread,
    at,
    stands,
    welcome: welcome(bot, (text) => send(text)),
    goOn: () => input.focus(),
    answered(rows) {
      said.textContent = rows.map(({ text }) => `${bot.name}: ${beginning(text)}`).join(' ')
    },
  })
  // Whoever has clicked among the messages writes on all the same, unless they mark something there.
  talk.element.addEventListener('click', ({ target }) => {
    if (!target.closest('a, button') && getSelection().isCollapsed) input.focus()
  })
  const closed = new AbortController()
  addEventListener('keydown', (event) => isForBot(event) && input.focus(), { signal: closed.signal })

  const composer = h(
    'form',
    {
      class: 'composer',
      onsubmit(event) {
        event.preventDefault()
        send(input.value)
      },
    },
    ...pictures.controls,
    input,
    h('button', { class: 'send', 'aria-label': 'Send' }, '↑'),
  )

  const element = h(
    'section',
    {
      class: 'conversation',
      ondragover: (event) => event.preventDefault(),
      ondrop: (event) => take(event, event.dataTransfer),
    },
    h(
      'header',
      {},
      back('/', 'All bots'),
      avatar(bot),
      h(
        'div',
        { class: 'who' },
        h('h2', {}, change && !bot.movedTo ? nameToChange(heading, () => change(bot.id)) : heading),
        h('p', { class: 'soft' }, line),
      ),
      beside,
      !at && !bot.movedTo && h('button', { class: 'quiet', 'data-to': `/chats/${bot.id}/new` }, 'New task'),
    ),
    talk.element,
    said,
    trouble,
    pictures.element,
    bot.movedTo?.state === 'moved' ? movedAway(bot, trouble) : composer,
  )
  showDraft()

  function showDraft() {
    input.value = draft(thread)
    pictures.draw()
  }

  async function send(given) {
    // A message has words.
    const text = given.trim() || (draftPictures(thread).length ? 'A picture' : '')
    if (!text) return
    write({ bot: bot.id, thread, at, text })
    showDraft()
    input.focus()
    talk.drawComing()
    talk.toEnd()
    await sendAll()
  }

  /** A message may never get through, though the server is within reach. */
  let pause = 0
  /** Sends what waits, this message and earlier ones. */
  async function sendAll() {
    try {
      await deliver(at)
      pause = 0
      sent()
      trouble.replaceChildren()
      await talk.refresh()
    } catch (error) {
      // The server is out of reach, or the other computer that it asks: the page hears when it is back, and sends again.
      if (!error.status || (!at && error.status === 502)) {
        setTimeout(listenAnew, pause)
        pause = Math.min(pause * 2 || 1000, 60_000)
      } else {
        const again = h('button', { type: 'button', class: 'quiet', onclick: sendAll }, 'Try again')
        trouble.replaceChildren(`Not sent: ${error.message}. `, unsent().length ? again : '')
        showDraft()
        // What was said before is there to be read all the same.
        await talk.refresh().catch(() => {})
      }
      talk.drawComing()
    }
  }

  return {
    element,
    /** A task is called by its first words, so its name may come later. */
    entitle(title, about) {
      heading.textContent = title
      line.textContent = about
    },
    /** Opens what was hidden that stands beside the conversation otherwise. */
    beside,
    refresh: talk.refresh,
    write: talk.write,
    sendAll,
    /** With a bot that has moved away, there is only what was said, which nobody chose by the keyboard. */
    focus: () => (input.isConnected ? input.focus() : talk.element.focus({ focusVisible: false })),
    close() {
      closed.abort()
      talk.close()
    },
  }
}

/** What is typed or pasted while the keyboard is in no field. A button takes the space bar. */
const isForBot = ({ key, ctrlKey, metaKey, altKey, target }) =>
  (ctrlKey || metaKey ? key === 'v' : key.length === 1 && key !== ' ' && !altKey) &&
  !target.closest('input, select, textarea, dialog, .beside')

const nameToChange = (name, change) =>
  h(
    'button',
    { class: 'name', title: 'Change this bot', onclick: change },
    name,
    h('span', { 'aria-hidden': 'true' }, ' ›'),
  )

/** Cells of a table come as a picture, too. A picture of a website has no plain words beside it. */
const hasWords = ({ types }) => ['text/plain', 'text/html'].every((type) => types.includes(type))

/** Most bots never move, and what their conversation needs then comes later. */
function movedAway(bot, trouble) {
  const place = h('p', { class: 'lives' })
  import('./lives-elsewhere.js').then(({ livesElsewhere }) => place.replaceWith(livesElsewhere(bot, trouble)))
  return place
}

/** What a conversation shows before its first word. */
const welcome = (bot, send) =>
  h(
    'div',
    { class: 'welcome' },
    avatar(bot),
    ...(bot.movedTo
      ? [h('p', { class: 'soft' }, 'Nothing was said here.')]
      : [
          h('h3', {}, 'Say hello to ', own(bot.name)),
          h('p', { class: 'soft' }, 'This bot is for trying things out: it answers with your own words.'),
          h('button', { class: 'quiet', onclick: () => send('Hello!') }, 'Hello!'),
        ]),
  )
