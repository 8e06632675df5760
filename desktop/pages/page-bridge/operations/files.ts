import type { BridgeTools } from '../bridge-tools.ts'
import { asIs, yes } from '../conversions.ts'

/** Files, links, the clipboard, permissions and saved keys of this computer. */
export function fileOperations({ ask, shell }: BridgeTools) {
  return {
    // Without the person's doing, a page could put its own text in place of what they copied elsewhere.
    copyText: ask('clipboard:write-text', [asIs], { click: 'Choose Copy to copy it.' }),
    // Unlike a window that the page opens, this works on this computer's page when the click is long over.
    openExternal: ask('desktop:open-external', [asIs], { click: 'Choose the link to open it.', apart: 1_000 }),
    openHtmlInBrowser: ask('desktop:open-html', [asIs, asIs], {
      click: 'Choose the page to open it.',
      apart: 1_000,
      plainErrors: true,
    }),
    getPathForFile(file: object) {
      try {
        return shell.pathOf(file)
      } catch {
        return ''
      }
    },
    pickFolder: ask('desktop:pick-folder', [asIs]),
    pickSkillFolder: ask('desktop:pick-skill-folder'),
    saveFile: ask('desktop:save-file', [asIs], { plainErrors: true }),
    revealInFolder: ask('desktop:reveal-file', [asIs]),
    openFolder: ask('desktop:open-folder', [asIs]),
    openLogsFolder: ask('desktop:open-logs', [], { click: 'Choose to open the logs.' }),
    exportDiagnostics: ask('desktop:export-diagnostics', [], { click: 'Choose to save a report.' }),
    openInstallTerminal: ask('engine:open-terminal', [asIs]),
    permStatus: ask('perm:status'),
    permRequestMic: ask('perm:request-mic'),
    permOpenSettings: ask('perm:open-settings', [asIs]),
    setCredential: ask('credential:set', [asIs, asIs, asIs]),
    openAtLogin: {
      state: ask('open-at-login:state'),
      // Off, no routine runs after the computer starts anew until the person opens the app.
      set: ask('open-at-login:set', [yes], { click: 'Turn on the switch to open Marlzelk at login.' }),
    },
    credentialStore: {
      unreadable: ask('credential-store:unreadable'),
      reset: ask('credential-store:reset'),
    },
  }
}
