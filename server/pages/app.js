import { BOTS, createChats } from './chat/chats.js'
import { writeTo } from './chat/unsent.js'
import { showLook, standBesideRail } from './shared/beside-rail.js'
import { h, own } from './shared/elements.js'
import { follows, go, showMissing } from './shared/route.js'
import { ask, follow } from './shared/server.js'

/** The app's page: the bots, or the sections of Settings, on the left, and what was chosen there beside them. */
const { fwb } = globalThis
const side = h('aside')
const main = h('main')
const frame = h('div', { class: 'frame' }, side, main)
const offline = h('p', { class: 'notice', role: 'status' })
const opening = h('p', { class: 'notice', role: 'status' })

const start = () => Promise.all([ask('GET /api/auth/session'), ask('GET /.well-known/marlzelk/environment'), ask(BOTS)])
/** The bots are another computer's, which may be off. */
const isGuest = fwb?.remoteClient?.active === true
const [session, { label, environmentId }, first] = await (isGuest
  ? import('./shared/other-computer.js').then(({ onceThere }) => onceThere(fwb.remoteClient, start))
  : start())
if (isGuest) writeTo(environmentId)
const { damagedFile, development, own: isOwn, team } = session
const atHome = session.kind === 'loopback' && !isGuest
const place = { label, atHome, owner: isOwn !== false && !isGuest, team, damagedFile, development }
const chats = createChats({ side, main, place, first })

document.getElementById('root').append(frame, offline, opening)
follows(async (parts, isLeft) => {
  const { activeElement: before } = document
  const [, isOneOpen] = parts
  frame.dataset.shows = isOneOpen ? 'detail' : 'list'
  await show(parts, isLeft)
  if (isLeft()) return
  // What had the keyboard can have gone: with the list in a narrow window, or with a page that led on to this one.
  const isLost = before !== document.body && !before.checkVisibility()
  if (isLost && [before, document.body].includes(document.activeElement))
    [main.querySelector('.back'), side.querySelector('[aria-current]')].find((one) => one?.checkVisibility())?.focus()
})
async function show([area, section, ...rest], isLeft) {
  if (area === 'there') return chats.showInPlace(section, ...rest)
  if (area !== 'settings') return chats.show(section, ...rest)
  chats.leave()
  const { showSettings } = await import('./settings/settings.js')
  return showSettings({ side, main, place, section, told: chats.told, isLeft })
}

const KEPT = 'What you write is kept and sent later.'
let isConnected
/** The service may have told the desktop what keeps a Cloud down. */
async function sayWhy(sleeps) {
  if (sleeps) return offline.replaceChildren(own(label), ' sleeps. It wakes when you write.')
  offline.textContent ||= `Not connected. ${KEPT}`
  const operation = await fwb?.home?.operation?.().catch(() => undefined)
  if (isConnected) return
  const { name = 'My Cloud', expectedAt } = operation ?? {}
  const at = expectedAt > Date.now() && new Date(expectedAt).toLocaleTimeString('en', { timeStyle: 'short' })
  const backAt = at ? ` It should be back at ${at}.` : ''
  offline.replaceChildren(...(operation ? [own(name), ' is busy.', backAt] : ['Not connected.']), ` ${KEPT}`)
}
follow({
  heard: chats.heard,
  // That computer knows this one no more, and the page says so as it starts.
  ...(isGuest && { refused: () => location.reload() }),
  connected(yes, sleeps) {
    isConnected = yes
    if (!yes) return void sayWhy(sleeps)
    offline.textContent = ''
    chats.connected()
    showMissing()
  },
})

// What the desktop asks the page to open, also at its very start.
function openSettings(section) {
  // Nobody has used this page yet: the person comes from the Settings of another place. The app's menu names no section.
  place.isVisited ||= atHome && Boolean(section) && !navigator.userActivation.hasBeenActive
  go(`/settings/${section ?? ''}`)
}
const asked = new URLSearchParams(location.search)
/** With a server's id, what that one may use of this computer. */
const openPlaces = (server) => openSettings(server ? `lending/${encodeURIComponent(server)}` : 'workspaces')
if (asked.has('share-computer')) openPlaces(asked.get('share-computer'))
else if (asked.has('desktop-settings')) openSettings(asked.get('desktop-settings'))
fwb?.onOpenAppSettings(openSettings)
fwb?.environments?.onOpenSettings(openPlaces)
fwb?.onChatLink?.(chats.openLink)
fwb?.placesTogether?.onNewBot(() => chats.newBot({ here: true }))
fwb?.workspaces?.onNewLocal(() => import('./chat/new-workspace.js').then(({ newWorkspace }) => newWorkspace(fwb)))
// This page stays on screen while a Cloud wakes.
fwb?.home?.onState(({ screen, name = 'My Cloud' }) => {
  opening.replaceChildren(...(screen === 'waking' ? ['Waking ', own(name), '…'] : []))
})
fwb?.desktopNotifications?.onOpen(({ botId, threadId }) => go(`/chats/${botId}/${threadId}`))

// The native parts of the window follow the page's colours.
const dark = matchMedia('(prefers-color-scheme: dark)')
const dress = () => {
  const skin = dark.matches ? 'midnight' : 'daylight'
  fwb?.applySkin(skin)
  if (fwb?.rail) showLook(fwb, skin)
}
dark.addEventListener('change', dress)
dress()
if (fwb?.rail) standBesideRail(fwb)
