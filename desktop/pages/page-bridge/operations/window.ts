import type { BridgeTools } from '../bridge-tools.ts'
import { asIs, isRailAction, isText, isYesOrNo, notFalse, pageName, text, yes } from '../conversions.ts'
import { type Callback, readNow } from '../forms.ts'

declare const addEventListener: (
  name: string,
  run: (event: { readonly isTrusted: boolean }) => void,
  capture: boolean,
) => void

/**
 * Tells whether the person pressed something on the page a moment ago. A key alone doesn't count: one that is meant for
 * the app reaches the page too.
 */
export function watchClicks(): () => boolean {
  let last = Number.NEGATIVE_INFINITY
  addEventListener(
    'click',
    ({ isTrusted }) => {
      if (isTrusted) last = performance.now()
    },
    true,
  )
  return () => performance.now() - last < 1_000
}

/** The window, its rail, and the choices that all its pages share. */
export function windowOperations({ ask, tell, hear, shell, platform, page, early }: BridgeTools) {
  const { ownPage } = page
  let analytics: unknown
  const clicked = watchClicks()
  /** By themselves, other places' pages could keep the person out of the app with these. */
  const button = (act: () => Promise<unknown>) => async () => {
    if (!ownPage && !clicked()) throw new Error('Choose a button of the window.')
    return act()
  }

  return {
    platform,
    softwareRendering: page.softwareRendering,
    app: { version: page.version, ownPage },
    windowControls: {
      minimize: button(ask('window:minimize')),
      toggleMaximize: button(ask('window:toggle-maximize')),
      close: button(ask('window:close')),
      state: ask('window:state'),
      onMaximizedChanged: hear('window:maximized-changed'),
    },
    windowFrame: {
      state: ask('window-frame:state'),
      set: ask('window-frame:set', [yes], { click: 'Choose to turn the window frame on or off.' }),
    },
    applySkin: ask('desktop:skin', [asIs]),
    setUnreadCount: tell('desktop:unread-count', [asIs]),
    confirm: ask('dialog:confirm', [asIs]),
    relaunch: ask('desktop:relaunch', [], { click: 'Choose to restart Marlzelk.' }),
    getCapabilities: ask('desktop:capabilities'),
    onCapabilitiesChanged: hear('desktop:capabilities-changed'),
    onOpenAppSettings: early.settings,
    rail: {
      state: ask('rail:offer', [], { gives: railState }),
      drawsFrame: ask('rail:draws-frame', [notFalse]),
      setHidden: ask('rail:hide', [yes], { click: 'Choose to hide or show your computers.', gives: railState }),
      onState: hear('rail:state', (state) => [railState(state)]),
      openComputer: ask('rail:open-computer', [pageName], { clickEverywhere: 'Choose Switch to This computer.' }),
      onAct: hear('rail:act', (action) => (isRailAction(action) ? [action] : undefined)),
      setUnread: ask('rail:unread', [yes]),
      showLook: tell('rail:look', [asIs]),
      ...(ownPage && {
        act: ask('rail:act', [railAction], { clickEverywhere: 'Choose what to open.' }),
        onUnread: early.railUnread,
        expand: ask('rail:expand', [yes]),
        kept: ask('rail:kept'),
        keep: ask('rail:keep', [yes]),
        onLook: early.railLook,
        // What the rail's page of an earlier release calls.
        onSkin: (run: Callback) => early.railLook?.((look) => run((look as { skin: string }).skin)),
        onFramed: hear('rail:framed', (framed) => [framed === true]),
      }),
    },
    needsYou: {
      show: tell('desktop:needs-you', [asIs]),
      onAction: hear('needs-you:action'),
    },
    desktopNotices: {
      state: ask('desktop-notices:state'),
      seen: ask('desktop-notices:seen', [text]),
      // Pages of release 0.1.135 and older go blank without it.
      shown: async () => false,
    },
    desktopAnalytics: {
      enabled() {
        if (analytics === undefined) analytics = readNow(shell, 'desktop-analytics:read', isYesOrNo)
        return analytics
      },
      ...(ownPage && {
        async set(on: unknown) {
          analytics = yes(on)
          return shell.call('desktop-analytics:set', analytics)
        },
        id: () => readNow(shell, 'desktop-analytics:id', isText),
      }),
    },
    desktopLanguage: {
      choice: early.language.choice,
      async set(language: unknown) {
        // By itself, another place's page could have the whole app ask and answer in a language that the person can't read.
        if (!ownPage && !shell.personActs()) return false
        const picked = text(language)
        early.language.pick(picked)
        return shell.call('desktop-language:set', picked)
      },
      onChange: early.language.onChange,
      // In such a language, they couldn't find the way out of that page either.
      shown: ownPage || page.homePage || page.ownCloud ? tell('desktop-language:shown', [text]) : () => {},
    },
    desktopProfile: {
      systemName: ask('desktop-profile:system-name'),
    },
  }
}

/** Whether there is a rail to hide, and nothing of the places on it. */
export function railState(state: unknown) {
  const { available, hidden } = (state ?? {}) as { available?: unknown; hidden?: unknown }
  return { available: available === true, hidden: hidden === true }
}

export function railAction(action: unknown) {
  if (!isRailAction(action)) throw new Error('Choose what to open.')
  return action
}
