/**
 * The sections of Settings, in groups as a person thinks of them. For one more, add its name and title here and a module of
 * that name beside this file:
 *
 *     import { action, group, toggle } from '../shared/controls.js'
 *
 *     export default ({ fwb }) => [
 *       group(
 *         'This app',
 *         undefined,
 *         toggle('Tell the makers', { read: () => fwb.desktopAnalytics.enabled(), change: fwb.desktopAnalytics.set }),
 *         action('Log files', 'Open', () => fwb.openLogsFolder()),
 *       ),
 *     ]
 *
 * `shared/controls.js` has all kinds of rows. What only somebody who works on the app needs stands in `bridge.js`.
 */
export const groups = {
  You: { account: 'Account', plan: 'Plan', organization: 'Organization' },
  Places: { workspaces: 'Your places', server: 'This place', updates: 'Updates' },
  Bots: { teams: 'Where your bots live', keys: 'Keys', apps: 'Apps' },
  'This computer': { notifications: 'Permissions', lending: 'Lending', phone: 'Phone', awake: 'Awake' },
  App: { appearance: 'General', privacy: 'Privacy', about: 'About' },
  Development: { bridge: 'Bridge' },
}

/**
 * Pages of Settings that the desktop asks for by other names. It opens no others from another place's page; of several, it
 * knows the last one.
 */
export const otherNames = {
  cloud: 'account',
  'cloud-settings': 'account',
  'cloud-add': 'plan',
  'cloud-add-howto': 'plan',
  clouds: 'workspaces',
  overview: 'workspaces',
  vault: 'keys',
  devices: 'lending',
  transfer: 'teams',
  installations: 'apps',
  features: 'awake',
  app: 'updates',
}

/** On other places' pages: there, a phone signs in as every device does. */
export const onOthers = { phone: 'server' }

/** What a section is nothing without. The desktop gives it to this computer's own page alone. */
export const needs = {
  account: ({ cloudAccount }) => cloudAccount,
  plan: ({ cloudPlan }) => cloudPlan,
  organization: ({ organization }) => organization,
  workspaces: ({ cloudAccount }) => cloudAccount,
  keys: ({ credentialStore }) => credentialStore,
  apps: ({ appInstall }) => appInstall,
  teams: ({ cloudSendPage }) => cloudSendPage,
  lending: ({ cloudAccount, localControl }) => cloudAccount?.files ?? localControl,
  phone: ({ companion }) => companion,
  awake: ({ alwaysOnHome }) => alwaysOnHome,
  updates: ({ updateAll }) => updateAll,
  privacy: ({ desktopAnalytics }) => desktopAnalytics.set,
}

/** What the desktop answers to some places' pages alone: it says no on those of servers. */
export const asked = {
  plan: ({ cloudPlan }) => cloudPlan.state(),
  // A team asks for bots of its people, once they are signed in.
  async teams({ cloudSendPage }, { team }) {
    if (!team) return cloudSendPage.keepHere()
    const { team: known } = await cloudSendPage.teamBring()
    if (!known) throw new Error('Nobody is signed in.')
  },
}

/** Those that are about this app, also while it is another computer's window. All others are about the bots here. */
export const ofApp = ['notifications', 'phone', 'appearance', 'updates', 'about']

/** Those that need nothing of the desktop, so that they are there in a plain browser too. */
export const anywhere = ['server']
