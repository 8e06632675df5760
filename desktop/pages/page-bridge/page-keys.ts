import type { PageFacts } from './page-facts.ts'

/** What a page from any server gets. It reads or tells plain things, or needs the person's click. */
export const REMOTE_SAFE = [
  'platform',
  'app',
  'getCapabilities',
  'onCapabilitiesChanged',
  'applySkin',
  'setUnreadCount',
  'permStatus',
  'workspaces',
  'rail',
  'cloudAdd',
  'cloudPlan',
  'cloudSendPage',
  'placesTogether',
  'accountSheet',
  'desktopNotices',
  'desktopNotifications',
  'desktopAnalytics',
  'desktopLanguage',
  'updatesConsent',
  'windowControls',
  'onOpenAppSettings',
  'windowFrame',
  'softwareRendering',
  'appUpdate',
  'lendComputer',
]

/** What the page of My Cloud gets besides, once the person's bots live there: it is then the app's page in their eyes. */
export const HOME_PAGE = [
  'home',
  'onChatLink',
  'localApps',
  'onPackageInstall',
  'exportDiagnostics',
  'openLogsFolder',
  'openAtLogin',
  'callActive',
]

/**
 * What a Cloud of the person's own gets besides: it acts on this computer and means the same whoever asks. Never a key
 * that opens a path as the page names it, reads this computer's server or holds a secret.
 */
export const THIS_COMPUTER = [
  'openExternal',
  'copyText',
  'openHtmlInBrowser',
  'permRequestMic',
  'permOpenSettings',
  'relaunch',
  'speechStart',
  'speechStop',
  'speechFinish',
  'onSpeechTranscript',
  'onSpeechEnd',
  'lentFiles',
]

export const CLOUD_DESKTOP_KEYS = ['cloudAccount', 'cloudSendPage', 'cloudPlan']
export const COMPANY_DESKTOP_KEYS = [
  'placesTogether',
  'placeMove',
  'accounts',
  'accountSheet',
  'organization',
  'companyBackups',
]

/** Whether this page gets this key of the bridge. */
export function isOffered(key: string, page: PageFacts): boolean {
  if (CLOUD_DESKTOP_KEYS.includes(key) && !page.cloud) return false
  if (COMPANY_DESKTOP_KEYS.includes(key) && !page.company) return false
  // This computer's page names its files directly.
  if (page.ownPage) return key !== 'lentFiles'
  return (
    REMOTE_SAFE.includes(key) ||
    (page.updateOffered && key === 'updater') ||
    (page.homePage && HOME_PAGE.includes(key)) ||
    (page.ownCloud && THIS_COMPUTER.includes(key))
  )
}
