import { existsSync } from 'node:fs'
import { onFirstUse } from '../ground/first-use.ts'
import type { RemoteEntry } from '../ground/saved-places/environments.ts'
import { reasonOf, succeeds } from '../ground/steps.ts'
import type { LentCommands } from '../places/places-together/command-switches.ts'
import type { OpenLendingNeeds } from './open-lending.ts'

/** The process of lent jobs ends what runs, and is ended itself if it doesn't answer. */
const JOBS_MS = 6_000

/** This computer, lent. All of it loads once there is somebody to lend it to, or to tell of an end. */
export function wireLending(needs: Omit<OpenLendingNeeds, 'file' | 'windowMade'>) {
  const { path, account, ownHome, log } = needs
  const firstWindow = Promise.withResolvers<void>()
  const file = path('computer-sharing.json')
  let hasStarted = false
  let closed = false

  const { open, opened } = onFirstUse(async () => {
    const { openLending } = await import('./open-lending.ts')
    const lending = openLending({ ...needs, file, windowMade: firstWindow.promise })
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

  return {
    start() {
      hasStarted = true
      changed()
    },
    changed,
    windowMade: () => firstWindow.resolve(),
    relabel: () => opened()?.indicator.relabel(),
    /** For whoever lends to more places, or is asked for more. */
    open,

    /** A Cloud is worked for, or waited for. */
    isAtWork: () => opened()?.sharing.lendingToCloud() === true,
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
    stop: { name: 'lent jobs', run: () => opened()?.endJobs(), limitMs: JOBS_MS },
  }
}
