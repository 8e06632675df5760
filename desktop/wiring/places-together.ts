import { realClock } from '../ground/clock.ts'
import { jsonFile } from '../ground/json-file.ts'
import { isRemote, LOCAL_ID } from '../ground/saved-places/environments.ts'
import type { OwnHome } from '../moves/own-home/own-home.ts'
import { isLocalSender } from '../pages/senders/local-origin.ts'
import { createBotClicks } from '../places/places-together/bot-clicks.ts'
import { createChatSessions } from '../places/places-together/chat-sessions.ts'
import { togetherComputer } from '../places/places-together/joined-workspace.ts'
import { createOwnServers } from '../places/places-together/own-servers.ts'
import { START_QUIET_MS } from '../places/places-together/place-lists.ts'
import { createPlacesTogether } from '../places/places-together/places-together.ts'
import { placeAt } from '../places/places-together/shown-place.ts'
import { createTogetherBackground } from '../places/places-together/together-background.ts'
import { installPlacesTogether } from '../places/places-together/together-channels.ts'
import type { TogetherFacts } from '../places/places-together/together-facts.ts'
import { togetherPrefFile } from '../places/places-together/together-file.ts'
import type { Everywhere } from './everywhere.ts'
import type { wireBotLinks } from './moves/bot-links.ts'
import type { wireRail } from './rail.ts'

/** The person's bots in one list, wherever they live. */
export function wirePlacesTogether({
  shell,
  path,
  places,
  tunnel,
  server,
  cookieRequests,
  knownServers,
  localServer,
  mainWindow,
  senders,
  account,
  switching,
  rail,
  botLinks,
  lending,
  ownHome,
  comingHome,
  appOpen,
  defaultDir,
  log,
}: Everywhere & {
  rail: ReturnType<typeof wireRail>
  botLinks: ReturnType<typeof wireBotLinks>
  lending: TogetherFacts['lending']
  ownHome: Pick<OwnHome, 'origin' | 'home'>
  /** The person's bots are on their way back from My Cloud. */
  comingHome: () => boolean
  /** A saved app of this computer's is open in its own window. */
  appOpen: () => boolean
}) {
  const { hub, power, profiles } = shell
  const { clean, home, there, clicks, ways } = switching
  const window = mainWindow.current
  const placeOf = (url: string) => placeAt(url, { here: mainWindow.localOrigin(), cloud: account.myCloud() })
  function shown() {
    const page = window()?.page
    return !page || page.loading() ? undefined : placeOf(page.url())
  }

  const focused = () => window()?.state().focused === true && !power.screenLocked()
  const openSaved = (id: string) => clicks.ask(id, (stale) => ways.place(id, stale))

  const cloud = () => ({
    origin: account.myCloud(),
    account: account.client()?.state().account?.id,
    asleep: account.gate.asleep(),
    waking: account.client()?.power()?.state === 'waking',
  })

  let onRail = ''
  const together = createPlacesTogether({
    file: togetherPrefFile(path('places-together.json')),
    cloud,
    computer: () =>
      togetherComputer({
        cloudHome: home.cloudOrigin() !== undefined,
        ownHome: ownHome.origin() !== undefined,
        frozen: clean.marker().frozen,
        profile: clean.profile(),
      }),
    powerChecked: account.powerChecked,
    local: localServer.request,
    cloudFetch: cookieRequests.fetch,
    fallsAsleep: (answer) => account.fallsAsleep(answer),
    shown,
    focused,
    circles: rail.circles,
    cloudCircle: () =>
      places.current().environments.find((place) => isRemote(place) && place.origin === account.myCloud())?.id,
    servers: (list) =>
      createOwnServers({
        ...list,
        environments: () => places.current().environments,
        isWhole: places.isWhole,
        fetch: knownServers.plainFetch,
        cookieFetch: cookieRequests.fetch,
        local: localServer.request,
        tunnel,
        mine: account.myCloud,
        home: () => ownHome.home()?.id,
        file: jsonFile(path('places-seen.json')),
        focused,
        quietMs: START_QUIET_MS,
        log,
      }),
    sessions: (servers) =>
      createChatSessions({
        cloud,
        grant: async () => (await account.opened()).pairHome(),
        wake: async () => (await account.opened()).wakeHome(),
        server: () => (server.ready ? server.proc : undefined),
        fetch: knownServers.plainFetch,
        cookieFetch: cookieRequests.fetch,
        servers,
        file: jsonFile(path('place-sessions.json')),
        signIns: (removed) => profiles.get().cookies.onRemoved(({ domain }) => removed(domain)),
        log,
      }),
    clicks: (listed) =>
      createBotClicks(listed, {
        click: there.click,
        placeAt: placeOf,
        openPlace: (kind) => (kind === 'cloud' ? switching.openMyCloud() : openSaved(LOCAL_ID)),
        openServer: openSaved,
        newBotThere: there.newBot,
        clock: realClock,
      }),
    links: botLinks,
    lending,
    afterChange: [
      { name: 'workspace behind My Cloud', run: () => background.changed() },
      {
        name: 'page',
        run() {
          const place = shown()
          if (place === 'computer' || place === 'cloud') window()?.page.send('places-together:changed')
        },
      },
      {
        name: 'rail',
        run() {
          const now = JSON.stringify([together.offered(), together.railCovered()])
          if (now === onRail) return
          onRail = now
          rail.changed()
        },
      },
    ],
    afterJoining: [{ name: 'links between bots', run: botLinks.lookAnew }],
    clock: realClock,
    today: Date.now,
    log,
  })
  installPlacesTogether({
    hub,
    asking: senders.cloudPageAsking,
    rail: (from) => rail.owns(from) || (isLocalSender(from) && together.placeOnRail('computer', 'computer') !== null),
    together,
  })

  const background = createTogetherBackground({
    cloudHome: () => home.cloudOrigin() !== undefined,
    comingHome,
    on: together.switchOn,
    shown,
    dataDir: () => defaultDir,
    appOpen,
    workspaces: clean,
    busy: async () => (await localServer.busy()) !== null,
    endLink: botLinks.lookAnew,
    clock: realClock,
    log,
  })

  return { ...together, background }
}
