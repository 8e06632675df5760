import { h, hears } from './elements.js'
import { inWords } from './in-words.js'
import { oneAtATime } from './server.js'

/** Rows that belong together, under a heading and at most one sentence. */
export const group = (title, about, ...rows) =>
  h(
    'section',
    { class: 'group', 'aria-label': title },
    title && h('h3', {}, title),
    about && h('p', { class: 'soft' }, about),
    h('div', { class: 'rows' }, rows),
  )

/** A state in words. `state` may still be on its way. */
export function fact(name, state, about) {
  const value = h('span', { class: 'state', dir: 'auto' })
  attempt(() => state).then(({ value: came, trouble }) => value.append(trouble ?? came ?? ''))
  return h('div', { class: 'setting' }, named(name, about), value)
}

/**
 * A button at the end of a row. What `run` answers in words is shown below, and so is why it failed. `main`: it is what most
 * people come here for. `said`, `trouble`: what came of it before.
 */
export function action(name, button, run, { about, main = false, said, trouble } = {}) {
  const answer = h('output', { class: trouble && 'trouble' }, trouble ?? said)
  const title = named(name, about)
  // By itself, a button's own word says too little to whoever hears the page.
  const look = { class: !main && 'quiet', 'aria-describedby': title.id }
  const end = h('button', { ...look, onclick: () => tell(answer, end, run) }, button)
  return h('div', { class: 'setting' }, title, end, answer)
}

/**
 * Asks for a second yes in the place of all else that `rows` had. The keyboard isn't on it but on what leads `back`, and from
 * there it returns to where it was.
 */
export function askAgain(rows, yes, leave, back) {
  const toWhatAsked = atWork && keyboardAt(atWork)
  const no = action(leave, 'Not now', () => {
    back()
    toWhatAsked?.()
  })
  rows.replaceChildren(...yes, no)
  no.querySelector('button').focus()
  return ''
}

/**
 * A switch for something that is on or off. `read` answers how it is, and `change` may. `onState` tells of what others changed.
 */
export function toggle(name, { about, read, change, onState }) {
  const answer = h('output')
  const title = named(name, about)
  const box = h('input', { type: 'checkbox', role: 'switch', 'aria-labelledby': title.id, onchange: turn })
  let turns = 0
  let isTurning = false
  async function turn() {
    const own = ++turns
    isTurning = true
    const keepKeyboard = keyboardAt(box)
    const answered = attempt(() => change(box.checked))
    say(answer, { value: '' })
    const { value, trouble } = await answered
    // Turned again meanwhile, it shows what came of that.
    if (own !== turns) return
    isTurning = false
    // What was refused stands as before.
    if (trouble) box.checked = !box.checked
    if (typeof value === 'boolean') box.checked = value
    keepKeyboard()
    say(answer, { value: '', trouble })
  }
  attempt(read).then(({ value }) => {
    if (!turns) box.checked = value === true
  })
  const row = h('label', { class: 'setting' }, title, box, answer)
  if (onState)
    hears(row, onState, (on) => {
      if (!isTurning) box.checked = on
    })
  return row
}

/** One of several, by their texts. It counts as soon as it is chosen. */
export function choice(name, { about, options, value, change }) {
  const answer = h('output')
  const menu = field('choice', { label: name, options, value }).querySelector('select')
  menu.ariaLabel = name
  let before = menu.value
  menu.addEventListener('change', async () => {
    const chosen = menu.value
    const isDone = await tell(answer, menu, () => change(chosen))
    // What was refused stands as before.
    if (isDone) before = chosen
    else menu.value = before
  })
  return h('div', { class: 'setting' }, named(name, about), menu, answer)
}

/** Something to type, and the button that sends it. `asked` is as `operation` has it, `main` as `action` does. */
export const entry = (name, button, run, asked, { about, main, more } = {}) =>
  h('div', { class: 'setting' }, (name || about) && named(name, about), operation(button, run, asked, { main, more }))

/**
 * A button that stands by itself and shows what came of it. `asked` names what the person fills in first: a label alone,
 * or a label with `type`, `value`, `options` (texts by their values) or `suggestions`, which may come later. `more` is the same
 * for what few change.
 */
export function operation(label, run, asked = {}, { main = false, more } = {}) {
  const answer = h('output')
  const fields = (all) =>
    Object.entries(all).map(([name, given]) => field(name, typeof given === 'string' ? { label: given } : given))
  const button = h('button', { class: !main && 'quiet' }, label)
  const form = h(
    'form',
    {
      class: 'operation',
      // What is wrong stands below, in words of the app's own.
      novalidate: true,
      async onsubmit(event) {
        event.preventDefault()
        const given = Object.fromEntries(new FormData(event.target))
        // The next one would be typed after it, unseen.
        if (await tell(answer, button, () => run(given)))
          for (const secret of form.querySelectorAll('[type=password]')) secret.value = ''
        // What was refused is typed anew.
        else if (document.activeElement === button) form.querySelector('input')?.focus()
      },
    },
    fields(asked),
    button,
    more && h('details', {}, h('summary', {}, 'More'), h('div', {}, fields(more))),
    answer,
  )
  return form
}

export const TRY_LATER = 'That didn’t work. Please try again later.'
const PLAIN = ['opened', 'saved', 'removed', 'gone', 'made', 'added']
/** What came of a wish, for the person: a sentence, or nothing where it is plain to see. */
function spoken(value) {
  if (typeof value === 'string') return value
  const { ok, outcome, message } = value ?? {}
  if (value === false || ok === false || ['failed', 'unsupported'].includes(outcome))
    throw new Error(message ?? TRY_LATER)
  return message ?? (outcome && !PLAIN.includes(outcome) ? inWords(value) : '')
}

/** Has the person's wish done, and tells what came of it. True when it did. */
async function tell(answer, control, run) {
  const keepKeyboard = keyboardAt(control)
  if (control === document.activeElement) atWork = control
  // At once, while this still counts as the person's click.
  const answered = attempt(async () => spoken(await run()))
  // What came of the time before is no news any more.
  say(answer, { value: '' })
  control.disabled = true
  const came = await answered
  control.disabled = false
  if (control === atWork) atWork = undefined
  keepKeyboard()
  say(answer, came)
  return !came.trouble
}

/** What the keyboard was at when its work began, which takes it from there. */
let atWork
const CONTROLS = 'button, input, select'
/** Notes whether the keyboard is at a control. Answers what brings it back there, once that did its work. */
function keyboardAt(control) {
  const hadKeyboard = [document.activeElement, atWork].includes(control)
  const [rows, area] = [control.closest('.rows'), control.closest('.live')]
  const words = wordsOf(control)
  const within = (element) => (element?.isConnected ? [...element.querySelectorAll(CONTROLS)] : [])
  const all = within(control.closest('main, dialog'))
  const before = all.slice(0, all.indexOf(control))
  return () => {
    if (!hadKeyboard || document.activeElement !== document.body) return
    const same = control.isConnected ? control : within(area).find((one) => wordsOf(one) === words)
    // Its row can have gone with what it did, or all of its group. The last one of a group does the least by accident.
    const next = same ?? within(rows).at(-1) ?? within(area)[0] ?? before.findLast((one) => one.checkVisibility())
    next?.focus()
  }
}
/** By these, it is still the same one to the person: its row's name, and its own. */
const wordsOf = (control) =>
  [control.closest('.setting')?.querySelector('.named > span')?.textContent, control.name, control.textContent].join()

function say(output, { value, trouble }) {
  output.className = trouble ? 'trouble' : ''
  output.textContent = trouble ?? value
}

let rows = 0
const named = (name, about) =>
  h(
    'div',
    { class: 'named', id: `row-${++rows}` },
    name && h('span', {}, ...[name].flat()),
    about && h('span', { class: 'soft' }, about),
  )

/**
 * How an area of the desktop stands, drawn again with each change: `live(fwb.cloudAccount, ({ status }) => status)`.
 * `read` picks what counts here, and `draw` makes rows of it.
 */
export function live({ state, onState }, read, draw) {
  const now = h('div', { class: 'live' })
  let drawn
  function update(value) {
    const picked = read(value)
    const news = JSON.stringify(picked)
    // What somebody is filling in or has just clicked stays where it is.
    if (news === drawn) return
    drawn = news
    const focused = [document.activeElement, atWork].find((one) => one && now.contains(one))
    const keepKeyboard = focused ? keyboardAt(focused) : () => {}
    now.replaceChildren(...draw(picked).filter(Boolean))
    keepKeyboard()
  }
  hears(now, onState, update)
  // Some news begin with how things stand.
  if (state) attempt(state).then(({ value, trouble }) => (trouble ? now.replaceChildren(fact(trouble)) : update(value)))
  return now
}

/** For `live`, what changes by this page's own doing alone: `tell` shows it. */
export function toldHere(state) {
  let hear
  return {
    state,
    onState(run) {
      hear = run
      return () => {}
    },
    tell: (now) => hear(now),
  }
}

const LOOK_MS = 5_000
/**
 * For `live`, what nobody tells of when it changes: `state` is asked again for as long as somebody can see the element.
 * `tell` shows what is known already, and `left` runs once nobody looks any more.
 */
export function looked(read, element, { everyMs = LOOK_MS, left = () => {} } = {}) {
  const state = oneAtATime(read)
  const hearers = new Set()
  let timer
  let told = 0
  function tell(value) {
    told += 1
    for (const run of hearers) run(value)
  }
  async function look() {
    if (!element().isConnected) {
      clearInterval(timer)
      return left()
    }
    if (document.hidden) return
    const before = told
    const found = await state()
    // It would take back what was told meanwhile.
    if (told === before) tell(found)
  }
  return {
    state,
    tell,
    onState(run) {
      hearers.add(run)
      timer ??= setInterval(look, everyMs)
      return () => hearers.delete(run)
    },
  }
}

let lists = 0
/** Something to fill in, under its label. */
export function field(name, { label, options, value, type = 'text', placeholder, suggestions }) {
  const control = options
    ? h(
        'select',
        { name },
        Object.entries(options).map(([code, text]) => h('option', { value: code, selected: code === value }, text)),
      )
    : h('input', { name, type, value, placeholder, autocomplete: 'off', dir: 'auto' })
  if (suggestions) {
    const list = h('datalist', { id: `list-${++lists}` })
    attempt(() => suggestions).then(({ value: all = [] }) =>
      list.append(...all.map((one) => h('option', { value: one }))),
    )
    control.setAttribute('list', list.id)
    return h('label', {}, label, control, list)
  }
  return h('label', {}, ...(type === 'checkbox' ? [control, label] : [label, control]))
}

/** The desktop's refusals begin with the channel that they came over. */
const CHANNEL = /^Error invoking remote method '[^']*': (\w*Error: )?/

/** Settles with what came of it, whether that was thrown, promised or simply answered. */
export const attempt = async (run) => {
  try {
    return { value: await (typeof run === 'function' ? run() : run) }
  } catch (error) {
    return { trouble: error.message.replace(CHANNEL, '') }
  }
}
