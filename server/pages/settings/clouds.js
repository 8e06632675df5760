import { group, live, operation } from '../shared/controls.js'

const colors = {
  '': 'None',
  blue: 'Blue',
  green: 'Green',
  amber: 'Amber',
  rose: 'Rose',
  violet: 'Violet',
  slate: 'Slate',
}
const look = { name: 'Name', color: { label: 'Color', options: colors } }

/** What the account's state says of Clouds and organizations. */
const ofClouds = ({ status, clouds, adding, addCloud, organizations }) => ({
  status,
  clouds: clouds?.map(({ name, color, status, power }) => ({ name, color, status, power: power?.state })),
  adding,
  addCloud,
  organizations,
})

/** The person's Clouds beyond the first, and the organizations of a Team plan. */
export default ({ fwb }) => {
  const { cloudAccount, cloudAdd } = fwb
  return [
    cloudAccount &&
      group(
        'My Cloud',
        undefined,
        operation('Open it', () => cloudAccount.connectHome()),
        operation('Pair a phone there', () => cloudAccount.connectHomeForPhone()),
      ),
    group(
      'Another Cloud',
      'You pay for it in your browser.',
      operation('Buy', ({ tier, name, color }) => cloudAdd.start(tier, name, color, 'app_settings'), {
        tier: { label: 'Plan', value: 'pro' },
        ...look,
      }),
      operation('Open the checkout again', () => cloudAdd.reopen()),
      operation('Copy its link', () => cloudAdd.copyLink()),
    ),
    group(
      'An organization',
      'On a Team plan, which pays for it already.',
      operation('Add', ({ name, color }) => cloudAdd.organization(name, color), look),
    ),
    cloudAccount &&
      group(
        'How it stands',
        undefined,
        live({
          state: async () => ofClouds(await cloudAccount.state()),
          onState: (hear) => cloudAccount.onState((state) => hear(ofClouds(state))),
        }),
      ),
  ]
}
