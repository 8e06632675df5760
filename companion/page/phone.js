/** A small phone for any browser: it brings a code, then lists the bots and talks with them. */
const root = document.getElementById('root')
const KEPT = 'device'

function h(tag, given = {}, ...children) {
  const element = document.createElement(tag)
  for (const [name, value] of Object.entries(given)) {
    if (typeof value === 'function') element.addEventListener(name.slice(2), value)
    else element.setAttribute(name, value)
  }
  element.append(...children.flat())
  return element
}

/** Fails with a sentence for the person. */
async function ask(route, body) {
  const [method, path] = route.split(' ')
  const response = await fetch(path, {
    method,
    headers: { authorization: `Bearer ${localStorage.getItem(KEPT)}`, 'content-type': 'application/json' },
    body: body && JSON.stringify(body),
  }).catch(() => {
    throw new Error('The computer can’t be reached.')
  })
  const answer = await response.json().catch(() => ({}))
  if (response.ok) return answer
  if (response.status === 401) {
    localStorage.removeItem(KEPT)
    askForCode('This phone was taken off your computer. A new code lets it in again.')
  }
  // What stayed here is a copy, which never answers.
  if (answer.code === 'moved') throw new Error('Your bots have moved, and answer where they live now.')
  throw new Error(answer.error ?? `The computer answered ${response.status}.`)
}

function askForCode(why = '') {
  const trouble = h('p', { class: 'trouble', role: 'alert' }, why)
  const code = h('input', { inputmode: 'numeric', autocomplete: 'one-time-code', required: '' })
  async function pair(event) {
    event.preventDefault()
    trouble.textContent = ''
    try {
      // Settings show it in two groups.
      const given = { code: code.value.replace(/\s/g, ''), deviceName: 'A browser', platform: 'browser' }
      const { token } = await ask('POST /api/pair', given)
      localStorage.setItem(KEPT, token)
      await showBots()
    } catch ({ message }) {
      trouble.textContent = message
    }
  }
  root.replaceChildren(
    h('h1', {}, 'Pair with your computer'),
    h('p', { class: 'soft' }, 'Its code is in Settings, under “Phone”.'),
    h('form', { onsubmit: pair }, h('label', {}, 'Code', code), h('button', {}, 'Pair'), trouble),
  )
  code.focus()
}

/** What is on screen, until something else is. */
let shown = new AbortController()
function show(...children) {
  shown.abort()
  shown = new AbortController()
  root.replaceChildren(...children)
  return shown.signal
}

async function showBots() {
  const { bots } = await ask('GET /api/bots')
  const chats = bots.flatMap((bot) =>
    bot.tasks.map(({ threadId, title }) => ({ bot, threadId, title: threadId === bot.threadId ? bot.name : title })),
  )
  const row = ({ bot, threadId, title }) =>
    h('li', {}, h('button', { onclick: () => showChat({ bot, threadId, title }), dir: 'auto' }, title))
  show(h('h1', {}, 'Your bots'), h('ul', {}, chats.map(row)))
}

async function showChat({ bot, threadId, title }) {
  const messages = h('ol', { 'aria-live': 'polite' })
  const trouble = h('p', { class: 'trouble', role: 'alert' })
  const text = h('input', { 'aria-label': `Write to ${bot.name}`, placeholder: `Write to ${bot.name}`, dir: 'auto' })
  const attempt = async (run) => {
    try {
      await run()
      trouble.textContent = ''
    } catch ({ message }) {
      trouble.textContent = message
    }
  }
  const draw = () =>
    attempt(async () => {
      const found = await ask(`GET /api/threads/${encodeURIComponent(threadId)}/messages`)
      messages.replaceChildren(
        ...found.messages.map(({ role, text }) => h('li', { class: role, dir: 'auto' }, text ?? '')),
      )
      messages.lastElementChild?.scrollIntoView()
    })
  function send(event) {
    event.preventDefault()
    const written = text.value.trim()
    if (!written) return
    attempt(async () => {
      await ask(`POST /api/bots/${bot.id}/messages`, { text: written, threadId })
      text.value = ''
      await draw()
    })
  }
  const signal = show(
    h(
      'header',
      {},
      h('button', { onclick: () => attempt(showBots), 'aria-label': 'Back' }, '‹'),
      h('h1', { dir: 'auto' }, title),
    ),
    messages,
    trouble,
    h('form', { onsubmit: send }, text, h('button', {}, 'Send')),
  )
  text.focus()
  await draw()
  await hearChanges(signal, draw)
}

/** Draws anew with each change, until something else is on screen. */
async function hearChanges(signal, draw) {
  while (!signal.aborted) {
    try {
      const headers = { authorization: `Bearer ${localStorage.getItem(KEPT)}` }
      const { ok, status, body } = await fetch('/api/events', { headers, signal })
      await draw()
      // One that was taken off has just asked for a code again.
      if (status === 401) return
      if (ok) for await (const part of body.pipeThrough(new TextDecoderStream())) if (part.trim()) await draw()
    } catch {
      // The computer is away. It is asked again in a moment.
    }
    await new Promise((done) => setTimeout(done, 2_000))
  }
}

/** A computer that sleeps is asked again in a moment. */
async function begin() {
  while (localStorage.getItem(KEPT)) {
    try {
      return await showBots()
    } catch ({ message }) {
      if (!localStorage.getItem(KEPT)) return
      if (root.textContent !== message) show(h('p', { class: 'trouble', role: 'alert' }, message))
    }
    await new Promise((done) => setTimeout(done, 2_000))
  }
  askForCode()
}
void begin()
