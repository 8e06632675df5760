import type { Hub, Sender } from '../../../platform/hub.ts'
import type { Bridge } from '../../../platform/pages.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import { TRAFFIC_LIGHTS } from '../../app/main-window/window-chrome.ts'
import type { DesktopPrefs } from '../../app/preferences/desktop-prefs.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { isRailAction, pageName } from '../../pages/page-bridge/conversions.ts'
import { RAIL_ACTIONS } from '../../pages/page-bridge/shared-lists.ts'
import { answerRows } from '../../pages/senders/channel-rows.ts'
import { type Guard, guard } from '../../pages/senders/local-origin.ts'
import { createRailDress } from './rail-look.ts'
import { createRailPage } from './rail-page.ts'
import { createWindowFrame, OFFER_GRACE_MS } from './window-frame.ts'

/** In points, at any zoom. */
const RAIL_WIDTH = 36
/** Where this computer's server has the rail's page. */
export const RAIL_PATH = '/rail'

interface Needs {
  readonly windows: Pick<Windows, 'view' | 'zoom'>
  readonly bridge: Bridge
  readonly address: () => string
  /** Whether the places stand beside the window's page at all times. */
  readonly wanted: () => boolean
  readonly prefs: Pick<DesktopPrefs, 'railHidden' | 'setRailHidden' | 'setPlacesBeside' | 'windowFrame'>
  /** Whether a place that the person chose is opening in the window. */
  readonly opening: () => boolean
  /** It came, or went. */
  readonly changed: () => void
  /** Its page shows a new document. `isHeld`: a sheet keeps it up, and the last document has none any more. */
  readonly newDocument: (isHeld: boolean) => void
  /** Takes the window to this computer, and opens this page of its Settings. */
  readonly openComputer: (page: string) => Promise<unknown>
  readonly clock?: Clock
  readonly log: (line: string) => void
}
export type WindowRail = ReturnType<typeof createWindowRail>

/**
 * The rail at the left edge of the main window: a strip, or the whole window while one of its sheets is open. The page
 * beside it may be any server's, and learns nothing of the places: only whether there is a rail, and how wide it is.
 */
export function createWindowRail(needs: Needs) {
  const { windows, wanted, prefs, opening, changed, openComputer, clock = realClock } = needs
  let window: AppWindow | undefined
  let shown = false
  /** In points, and the page beside knows it. */
  let room = 0
  /** A sheet covers the whole window. */
  let expanded = false
  /** How large the pages were drawn as the sheet opened. */
  let zoom = 1
  /** The sheet "Places" needs the rail's page, also where nobody wants a rail. */
  let held = false
  /** The present page can show and hide the rail. */
  let offered = false
  let hung = false
  /** What that page knows last. */
  let told = ''
  /** Whether that page has news; nothing while it can't open them. */
  let news: boolean | null = null
  /** Set while a new page has time to make its offer. */
  let grace: (() => void) | undefined
  let wasOpening = false

  const rail = createRailPage({
    ...needs,
    clock,
    began() {
      expand(false)
      needs.newDocument(held)
    },
    loaded() {
      rail.send('rail:framed', frame.drawn())
      dress.wear()
      rail.send('rail:unread', news)
    },
  })
  const dress = createRailDress({ tell: (look) => rail.send('rail:look', look), inSheet: () => expanded })
  const frame = createWindowFrame({
    clock,
    changed(drawn) {
      window?.placeButtons(drawn ? TRAFFIC_LIGHTS.framed : TRAFFIC_LIGHTS.unframed)
      rail.send('rail:framed', drawn)
      if (shown) leaveRoom()
    },
  })

  const isHidden = () => prefs.railHidden() && !hung && (offered || grace !== undefined)
  const isOn = () => window !== undefined && (held || (wanted() && !isHidden()))
  const state = () => ({ available: window !== undefined && wanted(), hidden: prefs.railHidden() })

  const roomNow = () => (shown && wanted() && !isHidden() ? RAIL_WIDTH : 0)
  /** The page beside moves over by the rail's width. A sheet alone lies over the page, which stays where it is. */
  function leaveRoom() {
    room = roomNow()
    window?.page.send('rail:beside', room, frame.drawn())
  }

  function layOut() {
    if (!window || !shown) return
    const { width, height } = window.box()
    rail.place({ x: 0, y: 0, width: expanded ? width : Math.min(RAIL_WIDTH, width), height })
  }

  /** Whoever chose a place in the strip writes there next. */
  function goOnBeside() {
    if (!expanded && rail.page()?.focused()) window?.page.focus()
  }

  function refresh() {
    // The place may have been on screen already.
    if (wasOpening && !opening()) goOnBeside()
    wasOpening = opening()
    const on = isOn()
    if (on) rail.renew()
    if (window && on !== shown) {
      shown = on
      if (on) rail.enter(window)
      else {
        expanded = false
        rail.leave(window)
      }
      layOut()
      changed()
    } else layOut()
    if (roomNow() !== room) {
      leaveRoom()
      rail.lookThrough()
    }
    const now = JSON.stringify(state())
    if (!offered || now === told) return
    told = now
    window?.page.send('rail:state', state())
  }

  function expand(on: boolean) {
    const was = expanded
    expanded = on && shown
    if (expanded !== was) dress.wear()
    if (expanded && !was) {
      zoom = windows.zoom(window)
      // Only the sheet grows by it, not the strip.
      rail.enlarge(zoom)
    }
    // Whoever made the sheet larger since means all pages.
    const now = rail.page()?.zoom() ?? zoom
    if (was && !expanded && now !== zoom) window?.page.setZoom(now)
    layOut()
    if (expanded) rail.page()?.focus()
    else if (was) window?.page.focus()
  }

  function giveTime() {
    grace?.()
    grace = clock.after(OFFER_GRACE_MS, () => {
      grace = undefined
      refresh()
    })
  }
  function endGrace() {
    grace?.()
    grace = undefined
  }

  function nextDocument() {
    const wasHidden = isHidden()
    offered = false
    hung = false
    told = ''
    dress.newDocument()
    if (news !== null) rail.send('rail:unread', null)
    news = null
    // A page that has no button for the rail would leave it hidden for good.
    if (wasHidden) giveTime()
    else endGrace()
    frame.newDocument()
    refresh()
  }

  function attach(made: AppWindow) {
    window = made
    shown = expanded = held = offered = hung = false
    room = 0
    told = ''
    dress.newWindow()
    if (prefs.railHidden()) giveTime()
    else endGrace()
    frame.newWindow(prefs.windowFrame())

    const { page } = made
    const hangs = (now: boolean) => () => {
      hung = now
      refresh()
    }
    made.on('placed', layOut)
    page.on('document-ready', () => roomNow() && leaveRoom())
    page.on('navigated', () => {
      nextDocument()
      if (opening()) goOnBeside()
    })
    page.on('gone', nextDocument)
    page.on('failed', ({ main }) => main && nextDocument())
    page.on('hung', hangs(true))
    page.on('back-again', hangs(false))
    made.on('closed', () => {
      if (window !== made) return
      rail.close()
      endGrace()
      frame.end()
      window = undefined
      shown = expanded = offered = false
    })
    refresh()
  }

  const isBeside = ({ page, frame }: Sender) => window?.alive() === true && page === window.page && frame?.main === true
  const owns = ({ page, frame }: Sender) => page === rail.page() && frame?.main === true

  /** Asking is the offer, and each document makes it anew. */
  function offer() {
    offered = true
    endGrace()
    told = JSON.stringify(state())
    refresh()
    return state()
  }

  function install(hub: Pick<Hub, 'answer' | 'hear'>) {
    const only =
      (passes: (from: Sender) => boolean, whom: string): Guard =>
      (channel, handler) =>
        guard(passes, `${channel} is only available to ${whom}`, handler)
    const pageBeside = only(isBeside, "the page beside the window's rail")
    const railPage = only(owns, "the window's rail")

    answerRows(hub, [
      { channel: 'rail:offer', guard: pageBeside, answer: offer },
      {
        channel: 'rail:hide',
        guard: pageBeside,
        answer(_, hide) {
          prefs.setRailHidden(hide === true)
          return offer()
        },
      },
      { channel: 'rail:open-computer', guard: pageBeside, answer: (_, page) => openComputer(pageName(page)) },
      {
        channel: 'rail:unread',
        guard: pageBeside,
        answer(_, on) {
          news = on === true
          rail.send('rail:unread', news)
        },
      },
      { channel: 'rail:draws-frame', guard: pageBeside, answer: (_, drawn) => frame.say(drawn !== false) },
      { channel: 'rail:kept', guard: railPage, answer: wanted },
      {
        channel: 'rail:keep',
        guard: railPage,
        answer(_, on) {
          prefs.setPlacesBeside(on)
          if (on === true) prefs.setRailHidden(false)
          refresh()
          return wanted()
        },
      },
      { channel: 'rail:expand', guard: railPage, answer: (_, on) => expand(on === true) },
      {
        channel: 'rail:act',
        guard: railPage,
        answer(_, action) {
          if (!isRailAction(action)) throw new Error(`rail:act opens only ${RAIL_ACTIONS.join(', ')}`)
          window?.page.send('rail:act', action)
          window?.page.focus()
        },
      },
    ])
    hub.hear('rail:look', (from, look) => {
      if (!isBeside(from)) return
      dress.wearLook(look)
      rail.lookThrough()
    })
  }

  return {
    attach,
    refresh,
    /** Keeps the rail's page up for a sheet, whatever the person and `wanted` say. */
    holdOpen(on: boolean) {
      held = on
      refresh()
    },
    /** Whether the rail's own page asks. */
    owns,
    page: rail.page,
    shown: () => shown,
    install,
    wearSkin: dress.wearSkin,
    send: rail.send,
  }
}
