/**
 * The sections of Settings. For one more, add its name and title here and a module of that name beside this file:
 *
 *     import { operation } from '../shared/controls.js'
 *
 *     export default ({ fwb }) => [
 *       operation('Choose a folder', () => fwb.pickFolder()),
 *       operation('Open', ({ path }) => fwb.openFolder(path), { path: 'Folder' }),
 *     ]
 *
 * Each button calls its operation and shows what the desktop answers; `live` shows how an area stands.
 */
export const sections = {
  account: 'Account',
  plan: 'Plan',
  clouds: 'Clouds',
  appearance: 'Look and language',
  notifications: 'Notifications and permissions',
  keys: 'Keys',
  files: 'Files and folders',
  workspaces: 'Places',
  teams: 'Bots and teams',
  server: 'Server',
  privacy: 'Privacy',
  about: 'About',
}

/** Pages of Settings that the desktop asks for by other names. */
export const otherNames = {
  cloud: 'account',
  'cloud-settings': 'account',
  'cloud-add': 'plan',
  'cloud-add-howto': 'plan',
  phone: 'server',
}

/** What a section is nothing without. The desktop gives it to this computer's own page alone. */
export const needs = {
  account: 'cloudAccount',
  clouds: 'cloudAccount',
  keys: 'credentialStore',
  files: 'pickFolder',
  teams: 'cloudSendPage',
}

/** Those that need nothing of the desktop, so that they are there in a plain browser too. */
export const anywhere = ['server']
