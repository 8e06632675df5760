import { group, live, operation } from '../shared/controls.js'

const source = 'app_settings'
const colors = { blue: 'Blue', teal: 'Teal', purple: 'Purple', orange: 'Orange', red: 'Red', yellow: 'Yellow' }
const reasons = { '': 'No answer', price: 'Price', feature: 'Something is missing', broken: 'It doesn’t work' }

const ofPlan = ({ status, entitlement, checkout, renewal, machine }) => ({
  status,
  plan: entitlement?.tier,
  checkout,
  renewal,
  cloud: machine?.status,
})

/** Signing in by a mailed code, buying a plan, and what may become of it. */
export default async ({ fwb }) => {
  const { cloudAccount, cloudPlan } = fwb
  const offer = await cloudAccount?.offer().catch(() => undefined)
  // A Cloud's page knows only the plans that are bigger than its own.
  const sold = offer?.plans ?? (await cloudPlan.state().catch(() => undefined))?.usage?.upgrades ?? []
  const plans = sold.map(({ tier, amount }) => [tier, `${tier}, $${amount / 100}`])
  const plan = { label: 'Plan', options: Object.fromEntries(plans), value: offer?.recommended }
  let priced
  return [
    cloudAccount &&
      group(
        'Sign in by e-mail',
        'In a development world, the codes are in world/hosted/mail.log of its home folder.',
        operation('Send a code', ({ email }) => cloudAccount.signInStart(email), { email: 'E-mail' }),
        operation('Sign in', ({ code }) => cloudAccount.signInVerify(code), { code: 'Code' }),
      ),
    cloudAccount &&
      group(
        'Buy a plan',
        'You pay in your browser. In a development world, the hosted service’s own page takes the money.',
        operation('Buy', (chosen) => cloudAccount.checkout(chosen.plan, source), { plan }),
        operation('Open the checkout again', () => cloudAccount.reopenCheckout(plan.value, source)),
        operation('Copy its link', () => cloudAccount.copyCheckoutLink()),
        operation('Open the service’s page', () => cloudPlan.manage()),
        operation('Name my Cloud', ({ name, color }) => cloudAccount.setLook(name, color), {
          name: 'Name',
          color: { label: 'Colour', options: colors },
        }),
      ),
    group(
      'Change the plan',
      undefined,
      operation(
        'Show the price',
        (chosen) => {
          priced = chosen.plan
          return cloudPlan.upgradePreview(priced, source)
        },
        { plan },
      ),
      operation('Move up for that price', () => cloudPlan.upgrade(priced, source)),
      operation('Cancel', ({ answer, expected }) => cloudPlan.cancel({ answer: answer || null, expected }), {
        answer: { label: 'Why?', options: reasons },
        expected: 'What did you expect?',
      }),
      operation('Keep my plan', () => cloudPlan.keep()),
    ),
    group(
      'How it stands',
      undefined,
      cloudAccount &&
        live({
          state: async () => ofPlan(await cloudAccount.state()),
          onState: (hear) => cloudAccount.onState((state) => hear(ofPlan(state))),
        }),
      operation('As My Cloud’s page sees it', () => cloudPlan.state()),
      operation('Sign in again', () => cloudPlan.signIn()),
    ),
  ]
}
