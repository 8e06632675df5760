import { h } from './elements.js'
import { inWords } from './in-words.js'

/** What belongs together, under a heading and a line about it. */
export const group = (title, about, ...controls) =>
  h('fieldset', {}, h('legend', {}, title), about && h('p', { class: 'soft' }, about), controls)

/**
 * A button that calls an operation and shows its answer. `asked` names what the person fills in first: a label alone,
 * or a label with `type`, `value` or `options` (texts by their values).
 */
export function operation(label, run, asked = {}) {
  const answer = h('output')
  const fields = Object.entries(asked).map(([name, given]) =>
    field(name, typeof given === 'string' ? { label: given } : given),
  )
  const button = h('button', { class: fields.length > 0 ? '' : 'quiet' }, label)
  const form = h(
    'form',
    {
      class: 'operation',
      onsubmit(event) {
        event.preventDefault()
        // At once, while this still counts as the person's click.
        const answered = attempt(() => run(Object.fromEntries(new FormData(event.target))))
        button.disabled = true
        answered.then((came) => {
          show(answer)(came)
          button.disabled = false
          // The next one would be typed after it, unseen.
          if (!came.trouble) for (const secret of form.querySelectorAll('[type=password]')) secret.value = ''
        })
      },
    },
    fields,
    button,
    answer,
  )
  return form
}

/** A switch for something that is on or off. `read` answers how it is, and `change` may. */
export function toggle(label, { read, change }) {
  const answer = h('output')
  const box = h('input', { type: 'checkbox', role: 'switch', onchange: turn })
  async function turn() {
    const { value, trouble } = await attempt(() => change(box.checked))
    // What was refused stands as before.
    if (trouble) box.checked = !box.checked
    if (typeof value === 'boolean') box.checked = value
    if (trouble || typeof value === 'object') show(answer)({ value, trouble })
    else answer.textContent = ''
  }
  attempt(read).then(({ value }) => {
    box.checked = value === true
  })
  return h('div', { class: 'operation' }, h('label', {}, box, label), answer)
}

/** What `read` answers, by name. */
export function facts(read) {
  const list = h('dl')
  attempt(read).then(({ value, trouble }) => {
    const entries = Object.entries(value ?? { Trouble: trouble })
    list.append(...entries.map(([name, fact]) => h('div', {}, h('dt', {}, name), h('dd', {}, inWords(fact)))))
  })
  return list
}

/**
 * How an area of the desktop stands, drawn again with each change: `live(fwb.cloudAccount, ({ status }) => status)`.
 * `read` picks what counts here, and `draw` makes elements of it.
 */
export function live({ state, onState }, read, draw = (value) => [h('output', {}, inWords(value))]) {
  const now = h('div', { class: 'live' })
  let drawn
  let seen = false
  function update(value) {
    const picked = read(value)
    const news = JSON.stringify(picked)
    // What somebody is filling in or has just clicked stays where it is.
    if (news === drawn) return
    drawn = news
    now.replaceChildren(...draw(picked).filter(Boolean))
  }
  const off = onState((value) => {
    // The person has gone on to another section.
    if (seen && !now.isConnected) return off()
    seen = now.isConnected
    update(value)
  })
  attempt(state).then(({ value, trouble }) => (trouble ? now.replaceChildren(trouble) : update(value)))
  return now
}

function field(name, { label, options, value, type = 'text' }) {
  const control = options
    ? h(
        'select',
        { name },
        Object.entries(options).map(([code, text]) => h('option', { value: code, selected: code === value }, text)),
      )
    : h('input', { name, type, value, autocomplete: 'off', dir: 'auto' })
  return h('label', {}, ...(type === 'checkbox' ? [control, label] : [label, control]))
}

/** The desktop's refusals begin with the channel that they came over. */
const CHANNEL = /^Error invoking remote method '[^']*': (\w*Error: )?/

/** Settles with what came of it, whether that was thrown, promised or simply answered. */
export const attempt = async (run) => {
  try {
    return { value: await run() }
  } catch (error) {
    return { trouble: error.message.replace(CHANNEL, '') }
  }
}

const show =
  (output) =>
  ({ value, trouble }) => {
    output.className = trouble ? 'trouble' : ''
    output.textContent = trouble ?? inWords(value)
  }
