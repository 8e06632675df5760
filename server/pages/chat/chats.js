import { h, hears, isEqual, own, redraw } from '../shared/elements.js'
import { go } from '../shared/route.js'
import { ask, oneAtATime } from '../shared/server.js'
import { createConversation } from './conversation.js'
import { createNotes } from './notes.js'
import { team as rowsOf } from './team.js'
import { whatIsTold } from './told.js'
import { isListed, toldApart } from './told-apart.js'
import { keepOpen, nextTask, wasOpen } from './unsent.js'
import { lastWritten } from './written-to.js'

/** Each with its last row. */
export const BOTS = 'GET /api/bots?messages=1'
const visible = ({ bots }) => bots.filter(isListed)

/** The bots of this place on the left, and the conversation that is open beside them. */
export function createChats({ side, main, place: { atHome, owner, label, damagedFile }, first }) {
  let bots = visible(first)
  let open
  /** What was open before Settings, or on the last page. */
  let before = wasOpen(bots)
  let allTasks = false
  let wasAway = false
  let beside
  /** The page has no keyboard while the person is in what stands beside the conversation. */
  let isBeside = false
  const rows = h('ul')
  const list = h('nav', { 'aria-label': 'Bots' }, rows)
  /** `here`: the person has chosen this place already. */
  const make = async ({ here = false } = {}) => {
    const { newBot } = await import('./new-bot.js')
    const made = ({ id }, place) => refresh().then(() => go(place ? `/there/${place}/${id}` : `/chats/${id}`))
    newBot({ made, here })
  }
  async function change(id) {
    const { changeBot } = await import('./change-bot.js')
    async function changed() {
      await refresh()
      if (open?.bot !== id) return
      const { thread } = open
      leave()
      if (bots.some((one) => one.id === id)) return chats.show(id, thread)
      // A narrow window shows the list then.
      go('/', { instead: true })
      chats.show()
    }
    changeBot({ bot: bots.find((one) => one.id === id), changed })
  }
  const { accountSheet, browserPane, localApps, placesTogether, remoteClient, workspaces } = globalThis.fwb ?? {}
  const toPlaces = h('button', { class: 'quiet', hidden: true }, 'Places')
  // The page of anybody's server learns nothing of the places: the desktop's own menu shows them.
  accountSheet?.offered().then((offered) => {
    toPlaces.onclick = () => (offered ? accountSheet.open() : workspaces.menu())
    toPlaces.hidden = false
  })
  const leaveComputer = async () => (await import('../shared/other-computer.js')).disconnect(remoteClient)
  const toOwnBots =
    remoteClient?.active && h('button', { class: 'quiet', onclick: leaveComputer }, 'Back to this computer')
  const news = h('div', { role: 'status' })
  const told = whatIsTold({ atHome, damagedFile }, news)
  const others = h('nav', { 'aria-label': 'Bots in other places' })
  const markOpen = () => {
    for (const button of others.querySelectorAll('[data-to]'))
      button.ariaCurrent = button.dataset.to === location.pathname ? 'page' : null
  }
  if (placesTogether)
    import('./elsewhere.js').then(({ elsewhere }) =>
      others.append(elsewhere(globalThis.fwb, { drawn: markOpen, news })),
    )
  const heading = h('h1', {}, atHome ? 'This computer' : own(label))
  const team = atHome ? 'Your team is at home' : `Your team at ${label}`
  const knownBy = `${team}. Signed in as ${atHome ? 'this computer’s' : 'its'} ${owner ? 'owner' : 'member'}`
  const apart = h('p', { class: 'soft about', hidden: true }, 'Your bots live elsewhere now. Those here are others.')
  let shown
  async function entitleWorkspace() {
    const { profile = null, profileName } = await workspaces.state()
    if (shown === undefined) shown = profile
    // As another workspace opens, this page is about to go.
    if (profile !== shown) return
    // The person gave that workspace a name, and may give it another one.
    heading.replaceChildren(profileName ? own(profileName) : 'This computer')
    // It stands in for the one that moved away.
    apart.hidden = !profile || Boolean(profileName)
  }
  if (atHome && workspaces) {
    hears(heading, workspaces.onChanged, entitleWorkspace)
    entitleWorkspace()
  }
  const around = [
    h(
      'header',
      {},
      heading,
      // Whoever drives the app knows the page by these words.
      h('p', { class: 'unseen', 'aria-hidden': 'true' }, knownBy),
      owner && h('button', { class: 'quiet', onclick: make }, 'New bot'),
      apart,
    ),
    h('div', { class: 'lists', onclick: writeThere, oncontextmenu: changeThere }, list, others),
    // Below the list, which stays where it is when something is said later.
    told,
    h('footer', {}, h('button', { class: 'quiet', 'data-to': '/settings' }, 'Settings'), toPlaces, toOwnBots),
  ]

  /** Whoever clicks the bot that is open already writes to it next, too. */
  function writeThere({ target }) {
    if (target.closest('[data-to]')) open?.conversation.focus?.()
  }

  /** The other button of the mouse opens what may be changed about a bot. */
  function changeThere(event) {
    event.preventDefault()
    const [, , id] = event.target.closest('[data-to^="/chats/"]')?.dataset.to.split('/') ?? []
    if (owner && bots.some((bot) => bot.id === id && !bot.movedTo)) change(id)
  }

  const refresh = oneAtATime(async () => {
    bots = visible(await ask(BOTS))
    followMove()
    draw()
    isBeside = !document.hasFocus() && (await (await beside)?.hasKeyboard()) === true
    tellNews(bots)
    showBeside()
    await markRead()
  })
  addEventListener('focus', refresh)
  // A window that has room for one alone, as when the person zooms in, goes on with what they were reading.
  const narrow = matchMedia('(width < 600px)')
  narrow.addEventListener('change', ({ matches }) => {
    if (!matches || !open?.thread || location.pathname !== '/') return
    go(`/chats/${open.bot}/${open.thread}`)
    open.conversation.focus()
  })

  const allOf = () => bots.flatMap(({ id, tasks }) => tasks.map((task) => ({ ...task, bot: id })))
  const taskOf = (thread) => allOf().find(({ threadId }) => threadId === thread)

  /** Once the open bot has moved away or come back, the person writes to it elsewhere, or here again. */
  function followMove() {
    const bot = bots.find(({ id }) => id === open?.bot)
    if (!bot || isAway(bot) === open.isAway) return
    const { thread } = open
    leave()
    chats.show(bot.id, thread)
  }

  function draw() {
    const focused = list.contains(document.activeElement) && document.activeElement.dataset.to
    const showAll = () => {
      allTasks = true
      draw()
    }
    redraw(rows, rowsOf({ bots, open, allTasks, showAll }), isEqual)
    if (open?.thread) keepOpen(open)
    markOpen()
    if (focused) list.querySelector(`[data-to="${focused}"]`)?.focus()
    entitle()
    globalThis.fwb?.setUnreadCount(allOf().filter(({ unread }) => unread).length)
  }

  /** The desktop shows a bot's browser, and other desktops, only on this computer's own page. */
  async function showBeside() {
    const bot = bots.find(({ id }) => id === open?.bot)
    const button = open?.conversation.beside
    if (!browserPane || !bot || !button) return
    if (!beside && !bot.browses) {
      button.hidden = false
      button.textContent = 'Desktops'
      button.onclick = async () => {
        const { choose } = await openBeside()
        await showBeside()
        choose('desktops', bot)
      }
      return
    }
    const { show } = await openBeside()
    if (open?.conversation.beside === button) show(bot, open.conversation)
  }
  function openBeside() {
    beside ??= import('../beside/beside.js').then(({ createBeside }) => createBeside(main))
    return beside
  }

  function entitle() {
    const bot = bots.find(({ id }) => id === open?.bot)
    if (!bot) return
    const name = toldApart(bots)[bot.id]
    if (bot.threadId === open.thread) open.conversation.entitle(name, bot.title ?? 'Bot')
    else open.conversation.entitle(taskOf(open.thread)?.title ?? 'New task', name)
  }

  /** In a narrow window, the list can stand in the place of what is open. */
  const sees = (thread) =>
    (document.hasFocus() || isBeside) && open?.thread === thread && open.conversation.element.checkVisibility()
  const tellNews = createNotes({ bots, sees })

  async function markRead() {
    const thread = open?.thread
    if (thread && sees(thread) && taskOf(thread)?.unread)
      await ask(`POST /api/threads/${encodeURIComponent(thread)}/read`)
  }

  function leave() {
    open?.conversation.close()
    open = undefined
  }

  const nobody = () =>
    h(
      'div',
      { class: 'welcome' },
      h('p', {}, 'No bot is here.'),
      owner && h('button', { onclick: () => make({ here: true }) }, 'New bot'),
    )

  const chats = {
    refresh,
    told,
    /** For Settings. */
    leave() {
      before = open ?? before
      leave()
      wasAway = true
    },
    newBot: make,
    /** Opens a bot's chat or one of its tasks; without a bot, what was open, else the conversation that was last written in. */
    show(id, thread) {
      const asked = bots.find((one) => one.id === id)
      const had = open ?? before
      // Behind the list of a narrow window, nobody would see it. Settings can have taken it off the list.
      const listed = narrow.matches ? [] : [...others.querySelectorAll('[data-to]')].map(({ dataset }) => dataset.to)
      const there = !open && !asked && listed.find((to) => to === before?.there)
      before = undefined
      const last = bots.some((one) => one.id === had?.bot) ? had : lastWritten(bots)
      const bot = asked ?? bots.find((one) => one.id === last?.bot)
      if (!side.contains(list)) side.replaceChildren(...around)
      // Settings can bring an archived bot back.
      if (wasAway) refresh()
      wasAway = false
      if (there) return go(there, { instead: true })
      if (!bot) {
        main.replaceChildren(nobody())
        return main.querySelector('button')?.focus()
      }
      if (thread === 'new') return go(`/chats/${bot.id}/${nextTask(bot)}`, { instead: true })
      const shown = asked ? (thread ?? bot.threadId) : last.thread
      // In a narrow window, it was hidden behind the list.
      if (open?.thread === shown) return asked && open.conversation.focus()
      leave()
      const conversation = createConversation({ bot, thread: shown, change: owner && change })
      open = { bot: bot.id, thread: shown, conversation, isAway: isAway(bot) }
      allTasks = false
      main.replaceChildren(conversation.element)
      draw()
      showBeside()
      conversation.sendAll()
      markRead()
      conversation.focus()
    },
    /** A bot of another place, talked to from here. */
    async showInPlace(place, id) {
      if (!side.contains(list)) side.replaceChildren(...around)
      leave()
      const element = h('p', { class: 'welcome', role: 'status' }, 'Opening…')
      const there = `/there/${place}/${id}`
      const opening = { there, conversation: { element, close() {}, sendAll() {} } }
      open = opening
      main.replaceChildren(element)
      draw()
      const { openInPlace } = await import('./in-place.js')
      const conversation = await openInPlace(place, id)
      // The person has gone on meanwhile.
      if (open !== opening) return conversation.close()
      open = { there, conversation }
      main.replaceChildren(conversation.element)
      conversation.focus()
    },
    /** A link to a bot or a conversation, wherever it comes from. */
    openLink(link) {
      const [, app] = /^marlzelk:[/][/]app[/]([\w-]+)/i.exec(link) ?? []
      if (app) return localApps.openWindow(app)
      const [, kind, id] = /^marlzelk:[/][/](bot|thread)[/]([\w-]+)(?:[?]|$)/i.exec(link) ?? []
      const found = allOf().find(({ bot, threadId }) => id === (kind?.toLowerCase() === 'bot' ? bot : threadId))
      if (found) go(`/chats/${found.bot}${found.threadId === id ? `/${id}` : ''}`)
    },
    async heard({ thread, writing, browser }) {
      if (browser) {
        await refresh()
        return (await beside)?.changed()
      }
      if (writing !== undefined) {
        if (open?.thread === thread) open.conversation.write(writing)
        return
      }
      if (open?.thread === thread) open.conversation.refresh()
      refresh()
    },
    /** The server is within reach, again or for the first time: what was missed is read, what waits is sent. */
    connected() {
      open?.conversation.sendAll()
      refresh()
    },
  }
  return chats
}

const isAway = ({ movedTo }) => movedTo?.state === 'moved'
