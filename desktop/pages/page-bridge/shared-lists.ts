/** The sections of Settings that a page can be asked to open. */
export const FIXED_SETTINGS_ACTIONS = [
  'organization',
  'cloud',
  'cloud-settings',
  'cloud-add',
  'cloud-add-howto',
  'overview',
  'devices',
  'phone',
  'ai',
  'bots',
  'desktops',
  'vault',
  'usage',
  'transfer',
  'storage',
  'data',
  'people',
  'installations',
  'account',
  'plan',
  'app',
  'general',
  'appearance',
  'privacy',
  'features',
] as const

/** What the rail's foot may ask the page beside it to open, in the order of its menu. */
export const RAIL_ACTIONS = ['team-map', 'plan', 'announcements', 'shortcuts', 'about'] as const

/**
 * What a company backup carries of the page's own storage. The pages keep the same list in the same order, for backups
 * of a whole workspace. Nothing that signs anybody in may ever stand here.
 */
export const COMPANY_BACKUP_CLIENT_KEYS = [
  'kiv-drafts',
  'kiv-draft-attachments',
  'kiv-draft-send-ids',
  'kiv-draft-channel-modes',
  'kiv-skin',
  'kiv-show-threads',
  'kiv-show-run-card',
  'kiv-send-key',
  'kiv-color-user-bubbles',
  'kiv-chat-width',
  'marlzelk.sidebarDensity',
  'marlzelk.sidebarToolsLayout',
  'marlzelk.sidebarCollapsedSections.v1',
  'marlzelk.sidebarSectionOrder.v1',
  'kiv-analytics-opt-out',
  'marlzelk.remote-voice.v1',
] as const
