import type { CloudMenuSource } from '../app/menus/cloud-menu.ts'
import { createCloudOffers } from '../app/menus/cloud-offers.ts'
import { createMenuAction } from '../app/menus/menu-action.ts'
import { createBuyingSheet } from '../cloud/buying/buying-sheet.ts'
import { createReadyNotice } from '../cloud/buying/ready-notice.ts'
import { isBuying } from '../cloud/buying/under-way.ts'
import { openingChannels } from '../cloud/clouds/opening-channels.ts'
import { installPlanChannels } from '../cloud/plan/plan-channels.ts'
import { planLine } from '../cloud/plan/plan-line.ts'
import { createTrialNotices } from '../cloud/plan/trial-notices.ts'
import { jsonFile } from '../ground/json-file.ts'
import { createSettingsHere } from '../places/saving/settings-here.ts'
import type { Account } from './account.ts'
import type { Ground } from './ground.ts'
import type { wireLocalServer } from './local-server.ts'
import type { wireSenders } from './senders.ts'
import type { wireSwitching } from './switching.ts'
import type { wireWindow } from './window.ts'

/** Buying a Cloud and minding its plan, and the settings of places that go with them. */
export function wireBuying({
  shell,
  path,
  isRemoteClient,
  places,
  switching,
  localServer,
  mainWindow,
  links,
  senders,
  account,
  offersKnown,
  errorBox,
  t,
}: Ground &
  Pick<ReturnType<typeof wireWindow>, 'mainWindow' | 'links'> & {
    switching: ReturnType<typeof wireSwitching>
    localServer: ReturnType<typeof wireLocalServer>
    senders: ReturnType<typeof wireSenders>
    account: Account
    /** It turned out whether this app sells Clouds. */
    offersKnown: () => void
  }) {
  const { hub, desk, life } = shell
  const { server, request } = localServer
  const { look } = account
  const state = () => account.client()?.state()
  const run = createMenuAction({ errorBox, t })

  const offers = createCloudOffers({
    possible: () => life.facts.packaged && !isRemoteClient(),
    serverReady: () => server.ready,
    request,
    onKnown: offersKnown,
  })
  const settings = createSettingsHere({
    places,
    mainWindow,
    goTo: switching.goTo,
    toThisComputer: switching.toThisComputer,
    clicks: switching.clicks,
    localPage: mainWindow.ownPage,
    serverReady: () => server.ready,
    isRemoteClient,
    reveal: links.reveal,
    home: { refresh: switching.home.refresh, show: () => switching.connectCloud() },
    cloudAccount: {
      canSignIn: account.allowed,
      restored: async () => account.restoring(),
      origin: account.myCloud,
      buying: () => isBuying(state()),
      refresh: async () => account.client()?.refresh(),
    },
    t,
  })

  const sheet = createBuyingSheet({ offered: offers.ready, look, desk, t })
  account.answer(senders.localWorkspaceOnly, {
    ...sheet.channels,
    ...openingChannels({ ...switching, t }),
  })
  installPlanChannels({
    hub,
    senders,
    client: account.client,
    opened: account.opened,
    notices: createTrialNotices({ file: jsonFile(path('cloud-trial-notices.json')) }),
    isHomePage: senders.homePage,
    t,
  })

  return {
    offers,
    settings,
    planLine: (date: (at: number) => string) => planLine(state(), date, t),
    async addCloud(source: CloudMenuSource) {
      if (offers.allowed()) await settings.openCloudAdd(source)
    },
    /** For the app's link to its Clouds. Answers whether it led anywhere; the person hears why not. */
    async openCloudLink() {
      let opened = false
      await run(async () => {
        opened = await settings.openCloudEntry()
      })
      return opened
    },
    /** For each new state of the account. */
    tellReady: createReadyNotice({
      desk,
      sheetSeen: () => sheet.isOpen() && mainWindow.current()?.state().focused === true,
      name: () => look.current().name,
      open() {
        links.reveal()
        void run(switching.connectCloud)
      },
      shown: () => account.client()?.checkoutDone(),
      t,
    }),
  }
}
export type Buying = ReturnType<typeof wireBuying>
