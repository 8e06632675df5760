import type { BridgeTools } from '../bridge-tools.ts'
import { asIs, isText, isYesOrNo, text, yes } from '../conversions.ts'

/** What runs in the background: paired devices, routines, talk, notifications and saved apps. */
export function serviceOperations({ ask, hear, early }: BridgeTools) {
  return {
    companion: {
      state: ask('companion:state'),
      start: ask('companion:start', (routes: unknown) => (Array.isArray(routes) ? [routes.filter(isText)] : [])),
      stop: ask('companion:stop'),
      keepAwake: ask('companion:keep-awake', [asIs]),
      refreshTailscale: ask('companion:refresh-tailscale'),
      setTailscale: ask('companion:tailscale', [yes]),
      setTailscaleComputers: ask('companion:tailscale-computers', [yes]),
      setRoute: ask('companion:route', [text, yes]),
      dismissNotice: ask('companion:notice-dismiss', [text]),
      pairing: ask('companion:pairing', [asIs, asIs]),
      cloudDesktop: ask('companion:cloud-desktop', [asIs, asIs]),
      browserControl: ask('companion:browser-control', [asIs, asIs]),
      revoke: ask('companion:revoke', [asIs]),
      renewPairing: ask('companion:pairing-renew'),
      routes: ask('companion:routes', [asIs, asIs]),
    },
    companionAccount: {
      state: ask('companion-account:state'),
      requestCode: ask('companion-account:request-code', [asIs]),
      verifyCode: ask('companion-account:verify-code', [asIs, asIs]),
      retry: ask('companion-account:retry'),
      prepare: ask('companion-account:prepare'),
      signOut: ask('companion-account:sign-out'),
    },
    routines: {
      wakeState: ask('routines:wake-state'),
      keepAwake: ask('routines:keep-awake', [asIs]),
    },
    routineObservation: {
      get: ask('routine-observation:state'),
      set: ask('routine-observation:set', [yes]),
      onChange: hear('routine-observation:changed'),
    },
    alwaysOnHome: {
      state: ask('always-on-home:state'),
      set: ask('always-on-home:set', [yes]),
    },
    speechStart: ask('speech:start', [asIs]),
    speechStop: ask('speech:stop'),
    speechFinish: ask('speech:finish'),
    onSpeechTranscript: hear('speech:transcript'),
    onSpeechEnd: hear('speech:end'),
    talkShortcut: {
      state: ask('talk-shortcut:state'),
      set: ask('talk-shortcut:set', (change?: { enabled?: unknown; key?: unknown }) => [
        {
          ...(isYesOrNo(change?.enabled) && { enabled: change.enabled }),
          ...(isText(change?.key) && { key: change?.key }),
        },
      ]),
    },
    callActive: ask('call:active', [yes], { gives: () => undefined }),
    desktopNotifications: {
      show: ask('desktop-notifications:show', [asIs]),
      status: ask('desktop-notifications:status'),
      test: ask('desktop-notifications:test', [asIs]),
      openSettings: ask('desktop-notifications:open-settings'),
      onOpen: early.notification,
    },
    localApps: {
      openWindow: ask('local-apps:open-window', [asIs]),
      openChat: ask('local-apps:open-chat', [asIs]),
    },
    appInstall: {
      install: ask('app-install:install', (app?: { [field: string]: unknown }) => [
        {
          id: app?.id,
          name: app?.name,
          iconPng: bytes(app?.iconPng),
          desktopShortcut: yes(app?.desktopShortcut),
        },
      ]),
      uninstall: ask('app-install:uninstall', [asIs]),
      addToDesktop: ask('app-install:add-to-desktop', [asIs]),
      removeFromDesktop: ask('app-install:remove-from-desktop', [asIs]),
      list: ask('app-install:list'),
      cleanup: ask('app-install:cleanup', (ids: unknown) => [Array.isArray(ids) ? ids.filter(isText) : null]),
    },
    onPackageInstall: early.packageLink,
  }
}

/** The bytes that any view shows. */
export function bytes(view: unknown) {
  return ArrayBuffer.isView(view) ? new Uint8Array(view.buffer, view.byteOffset, view.byteLength) : undefined
}
