import type { BridgeTools } from '../bridge-tools.ts'
import { asIs, none, textOrEmpty, yes } from '../conversions.ts'

/** Lending this computer, and driving what runs on it: its screen, phones, desktops and browsers. */
export function lendingOperations({ ask, askNow, hear, page: { ownPage } }: BridgeTools) {
  // Another server's page speaks for its own server only.
  const server = ownPage ? asIs : none

  return {
    computerSharing: {
      state: ask('sharing:state', [asIs]),
      chooseFolder: ask('sharing:folder'),
      save: ask('sharing:save', [asIs, asIs]),
      revoke: ask('sharing:revoke', [asIs]),
      activity: ask('sharing:activity', [asIs]),
      servers: ask('sharing:servers'),
      allow: ask('sharing:allow', [asIs]),
      pause: ask('sharing:pause'),
      resume: ask('sharing:resume'),
      browsing: ask('sharing:browsing'),
      lendCommands: ask('sharing:lend-commands', [yes]),
      lendChrome: ask('sharing:lend-chrome', [yes]),
    },
    lentFiles: {
      has: ask('lent-path:has', [asIs]),
      reveal: ask('lent-path:reveal', [asIs]),
      openFolder: ask('lent-path:open-folder', [asIs]),
      pickFolder: ask('lent-path:pick-folder', [], {
        clickEverywhere: 'Use the button to choose a folder.',
        plainErrors: true,
      }),
    },
    lendComputer: {
      state: ask('lend:state', [server]),
      set: ask('lend:set', [server, yes], { click: 'Use the switch to change this.' }),
      allowScreen: ask('lend:allow-screen', [server], { click: 'Use the button to allow this.' }),
      choose: ask('lend:choose', [server], { click: 'Use the button to choose this.' }),
      ...(ownPage && { wish: ask('lend:wish', [textOrEmpty, yes]) }),
    },
    localControl: {
      status: ask('cua:linux-status'),
      enable: ask('cua:linux-enable'),
      disable: ask('cua:linux-disable'),
      retry: ask('cua:linux-retry'),
    },
    // Each lets the page's next capture of the screen, or of the computer's sound, through: one, and at once.
    beginScreenPreviewIntent: askNow('screen:preview-intent'),
    beginMeetingAudioIntent: askNow('meeting:audio-intent'),
    screenFrame: ask('screen:frame'),
    androidDevice: {
      status: ask('android-device:status'),
      frame: ask('android-device:frame', [asIs]),
      input: ask('android-device:input', [asIs, asIs], { gives: () => undefined }),
    },
    desktopViewer: {
      open: ask('desktop-viewer:open', [asIs, asIs, asIs]),
      close: ask('desktop-viewer:close', [asIs]),
      currentState: ask('desktop-viewer:state-now'),
      onState: hear('desktop-viewer:state'),
    },
    desktopWorkspace: {
      open: ask('desktop-workspace:open', [asIs]),
      layout: ask('desktop-workspace:layout', [asIs]),
      setInteractive: ask('desktop-workspace:set-interactive', [asIs]),
      close: ask('desktop-workspace:close', [asIs]),
      onState: hear('desktop-workspace:state'),
    },
    browserPane: {
      show: ask('browser-pane:show', [asIs]),
      hold: ask('browser-pane:hold', [asIs]),
    },
    browserCookies: {
      sources: ask('browser-cookies:sources'),
      offer: ask('browser-cookies:offer', [asIs]),
      import: ask('browser-cookies:import', [asIs]),
    },
    approvals: {
      setMode: ask('approvals:set-trusted-mode', [asIs, asIs, asIs]),
    },
  }
}
