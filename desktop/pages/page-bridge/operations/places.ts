import type { BridgeTools } from '../bridge-tools.ts'
import { asIs, isText, list, nothing, text, textOrEmpty, textOrNone, yes } from '../conversions.ts'

/** The person's places: the rail and its menus, saved places, the home, and bots that live in several. */
export function placeOperations({ ask, hear, follow, page, early }: BridgeTools) {
  const { ownPage } = page

  return {
    workspaces: {
      state: ask('workspaces:state'),
      // An open menu has the whole desktop's keys: a page that opened it again and again would keep them.
      menu: ask('workspaces:menu', (options?: { from?: unknown }) => (options?.from === 'howto' ? ['howto'] : []), {
        click: 'Choose Places to see them.',
      }),
      line: ask('workspaces:line'),
      places: ask('workspaces:places'),
      open: ask('workspaces:open', [text], { click: 'Choose a place to open it.' }),
      add: ask(
        'workspaces:add',
        (choice: unknown, link: unknown, code: unknown) => [
          text(choice),
          ...(isText(link) ? [link, ...(isText(code) ? [code] : [])] : []),
        ],
        { click: 'Choose what to add.' },
      ),
      probe: ask('workspaces:probe', [textOrEmpty, textOrEmpty]),
      tailscalePeers: ask('workspaces:tailscale-peers'),
      thisComputer: ask('workspaces:this-computer', [], { click: 'Choose This computer.' }),
      look: ask('workspaces:look'),
      // Each is saved at once, which takes the disk some milliseconds.
      color: ask('workspaces:color', [textOrNone], { click: 'Choose a color.', apart: 50 }),
      recolor: ask('workspaces:recolor', [text, textOrNone], { click: 'Choose a color.' }),
      remove: ask('workspaces:remove', [text], { click: 'Choose Remove from list.' }),
      rename: ask('workspaces:rename', [text, text], { click: 'Choose Rename.' }),
      makeHome: ask('workspaces:make-home', [text], { click: 'Choose Make my home.' }),
      homeOffers: ask('workspaces:home-offers'),
      settingsPlaces: ask('settings:places'),
      settingsMenu: ask('settings:place-menu', [textOrEmpty], { click: 'Choose a place.' }),
      together: ask('places-together:rail-set', [yes], { click: 'Choose Show bots together.' }),
      onChanged: hear('workspaces:changed', nothing),
      local: {
        create: ask('workspaces:local-new', (name: unknown, color: unknown = null) => [text(name), textOrNone(color)], {
          click: 'Choose a name.',
        }),
        edit: ask(
          'workspaces:local-edit',
          (id: unknown, changes?: { name?: unknown; color?: unknown }) => [
            text(id),
            isText(changes?.name) ? { name: changes?.name } : { color: textOrNone(changes?.color) },
          ],
          { click: 'Choose a change.' },
        ),
        remove: ask('workspaces:local-remove', [text], { click: 'Choose Remove.' }),
      },
      onNewLocal: hear('workspaces:new-local', nothing),
    },
    environments: {
      state: ask('environments:state'),
      switch: ask('environments:switch', [asIs]),
      newBotThere: ask('environments:new-bot-there', [text], { clickEverywhere: 'Choose where the new bot lives.' }),
      addFromLink: ask('environments:add-from-link', [asIs, asIs]),
      create: ask('environments:create', [asIs, asIs]),
      pickDir: ask('environments:pick-dir'),
      forget: ask('environments:forget', [asIs, yes]),
      status: ask('environments:status'),
      retry: ask('environments:retry', (id: unknown) => (isText(id) ? [id] : [])),
      onStatus: hear('environments:status-changed', nothing),
      onOpenSettings: hear('workspaces:open-settings'),
    },
    home: {
      state: ask('home:state'),
      onState: hear('home:state-changed'),
      retry: ask('home:retry', [yes]),
      remove: ask('home:remove'),
      signIn: ask('home:sign-in', [], { click: 'Choose Sign in to sign in again.' }),
      repair: ask('home:repair'),
      signOut: ask('home:sign-out', [], { clickEverywhere: 'Choose Sign out to sign out.' }),
      updating: page.updating,
      ...(page.homePage && { operation: ask('home:operation') }),
    },
    twoPlaces: {
      state: ask('two-places:state'),
      accept: ask('two-places:accept', [text]),
      dismiss: ask('two-places:dismiss', [text]),
      onChanged: hear('two-places:changed', nothing),
    },
    placesTogether: {
      state: ask('places-together:state'),
      set: ask(
        'places-together:set',
        (on: unknown, from: unknown) => [yes(on), ...(from === 'notice' ? ['notice'] : [])],
        { click: "Turn the switch to list both places' bots." },
      ),
      open: ask(
        'places-together:open',
        (bot: unknown, place: unknown) => [text(bot), ...(isText(place) ? [place] : [])],
        {
          click: 'Choose a bot to open it.',
        },
      ),
      placeOnRail: ownPage ? ask('places-together:place-on-rail', [text]) : async () => null,
      setPlace: ownPage
        ? ask('places-together:place', [text, yes])
        : () => Promise.reject(new Error("Turn a place on or off from this computer's page.")),
      cloudAwake: ownPage ? ask('places-together:cloud-awake') : async () => false,
      openInPlace: ownPage
        ? ask('places-together:open-in-place', (bot: unknown, fresh: unknown, key: unknown) => [
            ...(isText(key) && key !== 'cloud' ? [key] : []),
            text(bot),
            yes(fresh),
          ])
        : async () => ({ ok: false }),
      arrange: ask('places-together:arrange', (entries: unknown) => [list(entries).slice(0, 2000)]),
      onChanged: hear('places-together:changed', nothing),
      noticeShown: ask('places-together:notice-shown'),
      noticeDone: ask('places-together:notice-done'),
      setCommands: ask('places-together:commands', [yes], {
        click: "Turn the switch to let My Cloud's bots run commands.",
      }),
      commandsBetween: ownPage ? ask('places-together:commands-between') : async () => [],
      setCommandsBetween: ownPage
        ? ask('places-together:set-commands-between', [text, text, yes], {
            clickEverywhere: "Choose this from Settings on this computer's page.",
            clickFor: (_from: string, _to: string, on: boolean) => on,
          })
        : () => Promise.reject(new Error("Choose this from Settings on this computer's page.")),
      newBotChoice: ask('places-together:new-bot-choice'),
      newBot: ask('places-together:new-bot', (place: unknown) => (isText(place) ? [place] : []), {
        click: 'Choose where the new bot lives.',
      }),
      onNewBot: early.newBot,
    },
    placeMove: {
      state: ask('place-move:state'),
      facts: ask('place-move:facts', [text, text]),
      start: ask('place-move:start', [text, text]),
      cancel: ask('place-move:cancel', [text]),
      retry: ask('place-move:retry'),
      seen: ask('place-move:seen', [text]),
      open: ask('place-move:open', [text]),
      onChanged: hear('place-move:changed', nothing),
    },
    remoteClient: {
      active: page.remoteClient,
      state: ask('desktop-remote:state'),
      pair: ask('desktop-remote:pair', [asIs, asIs]),
      disconnect: ask('desktop-remote:disconnect'),
    },
    serverInstall: {
      hosts: ask('server-install:hosts'),
      start: ask('server-install:start', [asIs]),
      cancel: ask('server-install:cancel'),
      reconnect: ask('server-install:reconnect', [text]),
      uninstall: ask('server-install:uninstall', [text, yes]),
      onState: follow('server-install:state'),
      onTunnels: follow('server-install:tunnels'),
    },
    onChatLink: early.chatLink,
  }
}
