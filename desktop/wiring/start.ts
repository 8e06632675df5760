import { rmSync } from 'node:fs'
import { createBootFolder } from '../app/launch/boot-folder.ts'
import { jsonFile } from '../ground/json-file.ts'
import { activeRemote } from '../ground/saved-places/environments.ts'
import { reasonOf } from '../ground/steps.ts'
import { createDoubtedPlace } from '../places/start/doubted-place.ts'
import type { HomePlaces } from '../places/start/home-places.ts'
import { createServerReopening } from '../places/start/reopen-server.ts'
import { openStartPlace } from '../places/start/start-place.ts'
import { tellAvoided } from '../places/start/tell-avoided.ts'
import type { PlaceSwitch } from '../places/switching/place-switch.ts'
import { endLeftServer } from '../this-computer/lease/data-dir-lease.ts'
import type { Ground } from './ground.ts'
import type { wireHomeWindow } from './home-window.ts'
import type { wireLocalServer } from './local-server.ts'
import type { wireMainWindow } from './main-window.ts'
import type { wireWorkspaces } from './workspaces.ts'

/** Where a launch begins: the folder that this computer's server opens, and the place in the first window. */
export function wireStart({
  localServer,
  mainWindow,
  homePlaces,
  home,
  workspaces,
  clicks,
  openPlace,
  ownEnvironmentId,
  tunnelReady,
  ...ground
}: Pick<
  Ground,
  | 'shell'
  | 'isRemoteClient'
  | 'path'
  | 'launch'
  | 'places'
  | 'cookieRequests'
  | 'knownServers'
  | 'lease'
  | 'freeFromOther'
  | 'defaultDir'
  | 'errorBox'
  | 't'
  | 'log'
> & {
  localServer: ReturnType<typeof wireLocalServer>
  mainWindow: ReturnType<typeof wireMainWindow>
  homePlaces: HomePlaces
  home: ReturnType<typeof wireHomeWindow>
  workspaces: ReturnType<typeof wireWorkspaces>
  clicks: Pick<PlaceSwitch<unknown>, 'turn'>
  /** As a click on its circle does. */
  openPlace: (id: string) => unknown
  /** This computer's, as its server tells it. */
  ownEnvironmentId: () => Promise<string | undefined>
  tunnelReady: (id: string, ms: number) => Promise<boolean>
}) {
  const { shell, isRemoteClient, launch, places, cookieRequests, knownServers, t, log } = ground
  const { life } = shell
  /** What the person is to read once there is a window. */
  const unsaid: { readonly message: string; readonly detail: string }[] = []
  const bootFolder = createBootFolder({
    ...ground,
    tellOnceOpen: (message, detail) => unsaid.push({ message, detail }),
    workspace: workspaces.last,
    startServer: localServer.start,
    hasStuckServer: () => localServer.server.stuck,
    endLeftServer,
    isQuitting: () => launch.quitting,
    quit: life.quit,
  })
  const doubtedFile = ground.path('doubted-place.json')
  const doubted = createDoubtedPlace({
    file: jsonFile(doubtedFile),
    forget: () => rmSync(doubtedFile, { force: true }),
    places,
    stranger: knownServers.stranger,
    log,
  })

  /** Where the person was in an app of its own waits until this is one again. */
  function openOtherComputer() {
    if (activeRemote(places.current())) places.stayHere()
    mainWindow.ensure()
    mainWindow.loadFirst()
  }

  return {
    bootFolder,
    watch: doubted.watch,
    look: doubted.look,
    /** A busy computer's page takes a moment to answer. */
    stop: { name: 'page in doubt', run: doubted.quit, limitMs: 2_000 },
    /** The first window of a launch that the person sees. */
    async openFirst() {
      if (isRemoteClient()) return openOtherComputer()
      // Out of sight, the app may have gone to another place by itself, as when bots came home.
      const turn = clicks.turn()
      const personChose = () => clicks.turn() !== turn
      try {
        const avoided = await doubted.avoid()
        // Where home is isn't known before the start place has asked.
        const isMyCloud = () => avoided !== undefined && avoided.place.origin === home.cloudOrigin()
        if (avoided) homePlaces.remember(undefined)
        await openStartPlace({
          home: {
            refresh: home.first,
            // Nothing else of the launch waits for a Cloud.
            async show() {
              mainWindow.ensure()
              void (isMyCloud() ? home.holdBack() : home.showAsLeft())
            },
            opensNow: home.opensNow,
          },
          places: homePlaces,
          profiles: workspaces.own,
          server: createServerReopening({
            places,
            mainWindow,
            personChose,
            fetch: cookieRequests.fetch,
            isStranger: knownServers.isStranger,
            ownEnvironmentId,
            tunnelReady,
          }),
          personChose,
          log,
        })
        // The screen that stands in for home says it by itself.
        const isHome = isMyCloud() || avoided?.place.origin === home.current().server?.origin
        if (avoided && !isHome && !personChose())
          void tellAvoided(avoided, { desk: shell.desk, window: mainWindow.current(), open: openPlace, t })
      } catch (error) {
        log(`start: ${reasonOf(error)}`)
      }
      // Wherever that led, the person gets a window; one that they have closed since stays closed.
      if (!mainWindow.hadOne() && !launch.quitting) mainWindow.create()
      for (const words of unsaid.splice(0))
        void shell.desk.ask({ kind: 'error', ...words, buttons: [t('native.common.ok')] }, mainWindow.current())
    },
  }
}
