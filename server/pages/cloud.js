import { h } from './shared/elements.js'
import { ask } from './shared/server.js'

/** Here a person pays for a plan, and sees what they pay. */
const chosen = new URLSearchParams(location.search).get('plan')
const email = h('input', { name: 'email', type: 'email', required: true, autocomplete: 'email' })
const line = h('p', { class: 'soft', role: 'status' })
const actions = h('p', { class: 'buttons' })
const form = h(
  'form',
  {
    onsubmit(event) {
      event.preventDefault()
      show('bill')
    },
  },
  h('label', {}, 'Your account’s e-mail address', email),
  h('button', {}, 'Show my plan'),
)
document.getElementById('root').append(h('main', { class: 'door' }, h('h1', {}, 'Your plan'), line, form, actions))
email.focus()

async function show(change, more = {}) {
  try {
    draw(await ask(`POST /cloud/${change}`, { email: email.value, ...more }))
  } catch (error) {
    line.textContent = `That didn’t work: ${error.message}.`
  }
}

function draw({ plan, declined, wanted = chosen, prices, waiting }) {
  const price = (tier) => `$${prices[tier] / 100} a month`
  const act = (label, ...change) => h('button', { class: plan && 'quiet', onclick: () => show(...change) }, label)
  const payFor = (cloud) => () => show('pay-for', { cloud })
  const further = waiting.map(({ id, name }) =>
    h('button', { class: 'quiet', onclick: payFor(id) }, `Pay for “${name}”`),
  )
  if (plan && declined) {
    line.textContent = 'Your payment was declined. Your Cloud rests until it is paid for.'
    actions.replaceChildren(act('Pay again', 'pay', { plan: plan.tier }), ...further)
    return
  }
  if (plan) {
    const until = new Date(plan.until).toLocaleDateString()
    line.textContent = `${plan.tier}, ${price(plan.tier)}. It ${plan.cancelled ? 'ends' : 'renews'} on ${until}.`
    actions.replaceChildren(
      act(plan.cancelled ? 'Keep it' : 'Cancel it', 'renewal', { on: plan.cancelled === true }),
      // Nobody pays with real money here.
      act('Have the next payment declined', 'decline'),
      ...further,
    )
    return
  }
  const tier = wanted in prices ? wanted : 'pro'
  line.textContent = 'You have no plan yet.'
  actions.replaceChildren(act(`Pay for ${tier}, ${price(tier)}`, 'pay', { plan: tier }), ...further)
}
