import type { BridgeTools } from '../bridge-tools.ts'
import { asIs, isText, list, text, yes } from '../conversions.ts'

/** An organization's desktop and its backups, and the updates of the app and of the person's servers. */
export function organizationOperations({ ask, hear, follow }: BridgeTools) {
  return {
    organization: {
      settingsOpened: ask('organization:settings-opened'),
      state: ask('organization:state'),
      begin: ask('organization:begin', [asIs]),
      reopen: ask('organization:reopen'),
      cancelEnrollment: ask('organization:cancel'),
      refresh: ask('organization:refresh'),
      disconnect: ask('organization:disconnect'),
      onState: hear('organization:state-changed'),
    },
    companyBackups: {
      state: ask('company-backups:state'),
      list: ask('company-backups:list'),
      create: ask('company-backups:create', [asIs]),
      configureSchedule: ask('company-backups:configure-schedule', [asIs]),
      prepareRestore: ask('company-backups:preview', [asIs]),
      restore: ask('company-backups:restore', [asIs]),
      delete: ask('company-backups:delete', [asIs]),
      cancel: ask('company-backups:cancel'),
      onState: hear('company-backups:state-changed'),
    },
    appUpdate: {
      request: ask('update:for-server-page', [], { clickEverywhere: 'Choose Update app.' }),
    },
    updater: {
      check: ask('update:check'),
      install: ask('update:install', [], { click: 'Choose Restart to update.' }),
      setAutomatic: ask('update:set-automatic', [yes], { click: 'Use the switch to change automatic updates.' }),
      seen: ask('update:seen'),
      onState: follow('update:state', 'update:get-state'),
    },
    updateAll: {
      survey: ask('update-all:survey', [yes]),
      start: ask('update-all:start', [asIs, yes, list]),
      retry: ask('update-all:retry', [asIs]),
      onState: follow('update-all:state'),
    },
    updatesConsent: {
      state: ask('updates-consent:state'),
      choose: ask('updates-consent:choose', (choice?: { status?: unknown; email?: unknown }) => [
        { status: text(choice?.status), ...(isText(choice?.email) && { email: choice?.email }) },
      ]),
    },
  }
}
