import { existsSync } from 'node:fs'
import * as v from 'valibot'
import { onFirstUse } from '../ground/first-use.ts'
import { cleaner } from '../ground/forms.ts'
import { activeRemote, type RemoteEntry } from '../ground/saved-places/environments.ts'
import { reasonOf, succeeds } from '../ground/steps.ts'
import { lendingChannels } from '../lending/own-servers/lending-channels.ts'
import { createWish } from '../lending/own-servers/wish.ts'
import { answerRows } from '../pages/senders/channel-rows.ts'
import { isHandSaved } from '../places/environments/hand-saved.ts'
import type { LentCommands } from '../places/places-together/command-switches.ts'
import type { wireComputerControl } from './computer-control.ts'
import type { OpenLendingNeeds } from './open-lending.ts'

/** The process of lent jobs ends what runs, and is ended itself if it doesn't answer. Browsers save what they have. */
const JOBS_MS = 6_000
const SERVER_MS = 3_000

const allowsOthers = cleaner(v.object({ features: v.object({ sharedComputers: v.literal(true) }) }))

/** This computer, lent. All of it loads once there is somebody to lend it to, or to tell of an end. */
export function wireLending(
  needs: Omit<
    OpenLendingNeeds,
    'file' | 'windowMade' | 'shown' | 'isHandLent' | 'othersAllowed' | 'wish' | 'screen'
  > & {
    readonly computerControl: Pick<ReturnType<typeof wireComputerControl>, 'screen'>
  },
) {
  const { shell, path, account, ownHome, senders, places, localServer, log } = needs
  const firstWindow = Promise.withResolvers<void>()
  const file = path('computer-sharing.json')
  let hasStarted = false
  let closed = false
  const wish = createWish()
  const shown = () => activeRemote(places.current())

  /** Servers are lent to that aren't the person's own, by whoever maintains this computer. */
  async function othersAllowed() {
    const answer = await localServer.request('/api/config', { signal: AbortSignal.timeout(SERVER_MS) })
    return answer.ok && allowsOthers(await answer.json()) !== undefined
  }
  function isHandLent(place: RemoteEntry) {
    const { origin } = place
    const isCloud = origin === account.myCloud() || account.client()?.otherOwnCloudAt(origin) !== undefined
    return isHandSaved(place) && !isCloud && origin !== ownHome.home()?.origin
  }
  /** Most pages load without anybody who wants to lend. */
  async function pageStopped() {
    const place = shown()
    if (!place || !isHandLent(place) || !(wish.isFor(place) || (await othersAllowed().catch(() => false)))) return
    const { servers } = await open()
    await servers.offer(place)
  }

  const { open, opened } = onFirstUse(async () => {
    const [{ openLending }, screen] = await Promise.all([import('./open-lending.ts'), needs.computerControl.screen()])
    const lending = await openLending({
      ...needs,
      ...{ file, shown, isHandLent, othersAllowed, wish, screen },
      windowMade: firstWindow.promise,
    })
    if (closed) lending.close()
    else void lending.begin().catch((error) => log(`lending: ${reasonOf(error)}`))
    return lending
  })

  /** The sign-in, the saved places or the bots' home may be others now. */
  function changed() {
    const lending = opened()
    if (lending) return lending.sharing.cloudChanged()
    const isNeeded = existsSync(file) || account.client()?.state().account !== undefined || ownHome.home() !== undefined
    if (hasStarted && !closed && isNeeded) void open().catch((error) => log(`lending: ${reasonOf(error)}`))
  }

  /** Nothing where nothing was ever lent. */
  const openIfLent = async () => (opened() || existsSync(file) ? open() : undefined)

  const commands: LentCommands = {
    on: () => opened()?.sharing.terminalOn() === true,
    set: async (on) => (await open()).lendTerminal(on),
    setUnasked: async (on) => (await open()).sharing.lendTerminal(on),
  }

  answerRows(
    shell.hub,
    lendingChannels({
      open: async () => (await open()).servers,
      browsing: async () => (await open()).browsing,
      settingsOnly: senders.localWorkspaceOnly,
      isOwnPage: (from) => senders.cloudPageAsking(from) === 'local',
      placeAsking: (from) => (senders.activePageOrigin(from) ? shown() : undefined),
      wish,
    }),
  )

  return {
    start() {
      hasStarted = true
      changed()
    },
    changed,
    screenChanged: () => opened()?.sharing.screenChanged(),
    windowMade: () => firstWindow.resolve(),
    pageStopped,
    /** For whoever lends more. */
    open,
    /** Nothing before there was anybody to lend to. */
    opened,
    relabel: () => opened()?.indicator.relabel(),
    /** A Cloud is worked for, or waited for. */
    isAtWork: () => opened()?.sharing.lendingToCloud() === true,
    /** A bot that lives elsewhere works on this computer, or browses by way of it. */
    isInUse: () => opened()?.sharing.busy() === true,
    lendsAnything: () => opened()?.sharing.lendingSomewhere() === true,
    /** Whether the person's Clouds may run commands here. Missing while nobody has any. */
    commands: () => (opened() ? commands : undefined),
    /** The person has just let all their places work together, commands included. */
    async turnedOn() {
      try {
        const { sharing, lendTerminal } = await open()
        // By default Clouds may. Whoever has said no is asked.
        await (sharing.terminalOn() ? sharing.lendTerminal(true) : lendTerminal(true))
      } catch (error) {
        log(`together: commands not lent (${reasonOf(error)})`)
      }
    },
    ready: () => succeeds(openIfLent()),
    lentAs: (id: string) => opened()?.sharing.lentAs(id) ?? undefined,
    async state() {
      const { sharing, target } = await open()
      return { state: sharing.cloudState(target.myCloud()), paused: sharing.paused() }
    },
    allowCommands: async () => (await open()).lendTerminal(true),
    lendProjects: async (folders: readonly string[], place?: RemoteEntry) =>
      (await open()).lendProjects(folders, place),

    /** Ends it before a place goes. */
    forget: async (place: RemoteEntry) => (await openIfLent())?.sharing.forget(place),
    leaveAccount: (id: string | undefined) => opened()?.sharing.leaveAccount(id),
    goodbyesDone: async () => opened()?.sharing.goodbyesDone(),

    close() {
      closed = true
      opened()?.close()
    },
    stop: { name: 'lent jobs', run: () => opened()?.end(), limitMs: JOBS_MS },
  }
}
