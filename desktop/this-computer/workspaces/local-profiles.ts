import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import type { EntryColor } from '../../ground/saved-places/cleaning.ts'
import { type CloudSwatch, swatchColor } from '../../ground/saved-places/swatches.ts'
import { reasonOf, runSteps } from '../../ground/steps.ts'
import { describeDataDirLease } from '../lease/data-dir-lease.ts'
import { childLeaseDir } from '../lease/delegation.ts'
import { type CleanWorkspace, shownId } from './clean-workspace.ts'
import { DEFAULT_PROFILE, profileDir, profilesDir } from './folders.ts'
import { holdsBots } from './holds-bots.ts'
import type { ProfileRegistry } from './profile-registry.ts'

/** Between two looks at what the running server still works on. */
const SETTLE_POLL_MS = 1_000

/** Where the person's bots live: their Cloud, a server of their own or this computer; null while that isn't settled. */
export type Home = 'cloud' | 'server' | 'local' | null

/** A workspace as the rail lists it. */
export interface ProfileRow {
  readonly id: string
  readonly name: string | null
  readonly color: EntryColor | null
  readonly swatch: CloudSwatch | null
  /** It is on screen. */
  readonly active?: true
  /** It opens once this work has ended. */
  readonly settling?: string
}

/** A place that waits for the running server's work; no id for this computer's own copy. */
interface Waiting {
  readonly id: string | null
  readonly name: string
}

interface Needs {
  readonly registry: ProfileRegistry
  readonly clean: CleanWorkspace
  /** This computer's own data folder. */
  readonly dataDir: () => string
  readonly home: () => Home
  /** The window while My Cloud is home. */
  readonly window: {
    openProfile(id: string): Promise<boolean>
    /** The workspace that it shows. */
    profile(): string | null | undefined
    /** Takes a workspace's page off the screen, for My Cloud to open next. */
    leave(): Promise<unknown>
    showCloud(): unknown
  }
  /** Takes the window to this computer's own page. */
  readonly showLocal: () => Promise<unknown>
  /** Takes the window to the server that is home; false when it didn't get there. */
  readonly showServer: () => Promise<boolean | undefined>
  readonly onLocal: () => boolean
  /** What the running server still works on. */
  readonly busy: () => Promise<{ readonly name: string } | null>
  readonly trash: (dir: string) => Promise<unknown>
  /** What this computer's own workspace is called while it has no name. */
  readonly reserved: () => string
  /** The same once the bots are back, and stand there themselves. */
  readonly whileAway: () => string
  readonly allowed: () => boolean
  /** Keeps what the next launch opens. */
  readonly remember: (place: { readonly profile: string } | null) => void
  /** The list changed. */
  readonly changed: () => unknown
  readonly clock?: Clock
  readonly now?: () => number
  readonly log: Log
}

export type LocalProfiles = ReturnType<typeof createLocalProfiles>

/**
 * This computer's workspaces on the rail. Only one runs at a time, so a switch waits for what the running server still
 * works on. The last click wins; a second one on the place that waits opens it at once.
 */
export function createLocalProfiles(needs: Needs) {
  const { registry, clean, dataDir, home, window, showLocal, reserved, allowed, remember, log } = needs
  const { clock = realClock, now = Date.now } = needs
  /** Counts whatever ends a switch that still waits. */
  let turn = 0
  /** The turn in which a place was last chosen. */
  let chosen = 0
  let waiting: Waiting | undefined

  const changed = () => runSteps([{ name: "this computer's workspaces", run: needs.changed }], log)
  const offeredAt = (at: Home, id: string) =>
    at !== null && (at !== 'local' || id !== DEFAULT_PROFILE || clean.profile() === id || holdsBots(folderOf(id)))
  const folderOf = (id: string) => profileDir(dataDir(), id)
  /** With the bots back, this computer's name is that of their place. */
  const nameOf = ({ id, name }: { readonly id: string; readonly name: string | null }) =>
    name ?? (id === DEFAULT_PROFILE && home() === 'local' ? needs.whileAway() : null)
  const isListed = (id: string) =>
    allowed() && offeredAt(home(), id) && !clean.isBeingRemoved(id) && registry.get(id) !== null

  return {
    /** `activeLocal`: the window's place is this computer. */
    places({ activeLocal }: { activeLocal: boolean }): readonly ProfileRow[] {
      const at = allowed() ? home() : null
      if (at === null) return []
      const onScreen = activeLocal ? (at === 'cloud' ? window.profile() : clean.profile()) : undefined
      return registry
        .list()
        .filter(({ id }) => offeredAt(at, id))
        .map(({ id, name, color: swatch }) => ({
          id,
          name: nameOf({ id, name }),
          color: swatchColor(swatch),
          swatch,
          ...(id === onScreen && { active: true }),
          ...(id === waiting?.id && { settling: waiting.name }),
        }))
    },
    mode: home,
    settling: () => waiting,
    creatable: () => allowed() && home() !== null,
    /**
     * The one that stands for this computer while its bots live elsewhere. The person may have put the usual one into the
     * Trash, or all that there were.
     */
    standIn(): string {
      const ids = registry.list().map(({ id }) => id)
      const [first] = ids.includes(DEFAULT_PROFILE) ? [DEFAULT_PROFILE] : ids
      if (first !== undefined) return first
      const made = registry.create({ name: reserved() })
      return made.ok ? made.profile.id : DEFAULT_PROFILE
    },
    /** The one by which it is listed; none for the one that goes by this computer's. */
    name(id: string): string | null {
      const entry = registry.get(id)
      return entry && nameOf(entry)
    },

    /** False when it can't open; nothing when the person chose another place meanwhile. */
    open(id: string, stale = () => false): Promise<boolean | undefined> {
      if (clean.isBeingRemoved(id)) return Promise.resolve(refuse(id, 'it is being removed'))
      return choose(id, stale, async ({ left, workEnds }) => {
        if (!allowed()) return refuse(id, "this app can't sign in here")
        if (!(await clean.unheld()))
          log(`local profiles: ${shownId(id)} asked for while this computer's own copy is still held`)
        if (left()) return undefined
        if (!isListed(id)) return refuse(id, whyNotListed(id))
        if (stopsWork(id) && !(await workEnds())) return undefined
        // A move may have begun meanwhile, and needs its server.
        if (!isListed(id)) return refuse(id, whyNotListed(id))
        const at = home()
        const opened = await openAt(at, id, left)
        if (!opened && !left()) log(`local profiles: ${id} did not open (home: ${at})`)
        return opened
      })
    },
    /** Back to this computer's own copy, where no other home is. Answers as `open` does. */
    computer: (stale = () => false): Promise<boolean | undefined> =>
      choose(null, stale, async ({ workEnds }) => {
        if (clean.profile() === undefined) {
          await showLocal()
          return true
        }
        return (await workEnds()) ? clean.leave() : undefined
      }),
    /**
     * Has the server go back to the copy that moved bots left here. That is never shown: a window on this computer goes to
     * their home. Nothing when the person chose another place meanwhile.
     */
    async toCopy(): Promise<boolean | undefined> {
      if (clean.ownCopy()) return true
      const own = nextTurn()
      const left = () => turn !== own
      try {
        if (!(await workEnds(null, left))) return undefined
        return await (needs.onLocal() ? moveOff(clean.toCopy, () => !left()) : clean.toCopy())
      } finally {
        if (!left()) showWaiting(undefined)
      }
    },
    /** Another place was chosen. */
    cancel() {
      chosen = nextTurn()
      showWaiting(undefined)
    },

    create({ name, color }: { name: unknown; color?: unknown }) {
      if (!allowed() || home() === null) return { outcome: 'failed' } as const
      const made = registry.create({ name, color, reserved: reserved() })
      if (!made.ok) return { outcome: made.error === 'full' ? 'failed' : made.error } as const
      changed()
      return { outcome: 'made', id: made.profile.id } as const
    },
    rename: (id: string, name: unknown) => edited(id, () => registry.rename(id, name, reserved())),
    recolor: (id: string, color: unknown) => edited(id, () => registry.recolor(id, color)),

    /** Its folder goes to the Trash, never while a server runs there. */
    async remove(id: string): Promise<{ readonly outcome: 'removed' | 'gone' | 'failed' }> {
      if (!isListed(id)) return { outcome: 'gone' }
      const own = nextTurn()
      showWaiting(undefined)
      const stays = () => chosen < own
      return clean.removing(id, async () => {
        const wasRunning = clean.profile() === id
        const hasLeft =
          !wasRunning || ((await moveOff((how) => clean.leave({ from: id, ...how }), stays)) && clean.profile() !== id)
        if (!hasLeft) return { outcome: 'failed' }
        if (!(await putAway(id))) return { outcome: 'failed' }
        // Without it, another workspace would stand for this computer once the bots leave again.
        if (id === DEFAULT_PROFILE && home() === 'local') registry.renew(id)
        else registry.remove(id)
        changed()
        const isBackHome = home() === 'local' && clean.profile() === undefined
        if (wasRunning && isBackHome && stays() && !needs.onLocal()) await showLocal()
        return { outcome: 'removed' }
      })
    },
  }

  function nextTurn(): number {
    turn += 1
    return turn
  }

  function showWaiting(next: Waiting | undefined) {
    if (next?.id === waiting?.id && next?.name === waiting?.name) return
    waiting = next
    changed()
  }

  /** One click on a place, from its turn to what the next launch opens. */
  async function choose(
    target: string | null,
    stale: () => boolean,
    open: (click: { left(): boolean; workEnds(): Promise<boolean> }) => Promise<boolean | undefined>,
  ): Promise<boolean | undefined> {
    const again = waiting?.id === target
    const own = nextTurn()
    chosen = own
    const left = () => turn !== own || stale()
    try {
      const opened = await open({ left, workEnds: () => (again ? hurry() : workEnds(target, left)) })
      if (left()) return undefined
      if (opened) remember(target === null ? null : { profile: target })
      return opened
    } finally {
      if (turn === own) showWaiting(undefined)
    }
  }

  async function hurry(): Promise<true> {
    if (waiting)
      log(`local profiles: ${waiting.id ?? 'this computer'} opens though ${waiting.name || 'a turn'} still works`)
    showWaiting(undefined)
    return true
  }

  /** However long it takes: nothing that the server does is cut short. False once the person chose another place. */
  async function workEnds(target: string | null, left: () => boolean): Promise<boolean> {
    while (!left()) {
      const work = await needs.busy().catch(() => null) // A server that doesn't answer does nothing.
      if (left()) return false
      if (!work) {
        showWaiting(undefined)
        return true
      }
      showWaiting({ id: target, name: work.name })
      await wait(clock, SETTLE_POLL_MS)
    }
    return false
  }

  /** With another home, this computer's own copy is frozen and has nothing under way. */
  function stopsWork(id: string): boolean {
    return clean.profile() !== id && (home() === 'local' || !clean.ownCopy())
  }

  async function openAt(at: Home, id: string, left: () => boolean): Promise<boolean> {
    if (at === 'cloud') return window.openProfile(id)
    const runs = clean.profile() === id
    const started = runs || (await clean.open(id))
    // On its own the window follows the server only where this computer is home.
    if (started && (runs || at === 'server') && !left()) await showLocal()
    return started
  }

  function refuse(id: string, why: string): false {
    log(`local profiles: ${shownId(id)} not opened (${why})`)
    return false
  }
  function whyNotListed(id: string): string {
    if (!registry.get(id)) return 'no such workspace'
    return `not offered while home is ${home() ?? 'a move under way, or a frozen copy with no home'}`
  }

  function edited<Refusal extends string>(id: string, edit: () => { ok: true } | { ok: false; error: Refusal }) {
    if (!isListed(id)) return { outcome: 'gone' } as const
    const result = edit()
    if (!result.ok) return { outcome: result.error }
    changed()
    return { outcome: 'saved' } as const
  }

  /** Takes the server off the folder that it runs on, and the window to the person's home. */
  async function moveOff(
    leave: (how: { readonly background: boolean }) => Promise<boolean>,
    stays: () => boolean,
  ): Promise<boolean> {
    const atServer = home() === 'server'
    if (atServer && !(await backToServer())) return false
    // The copy that stayed here when its bots moved is never shown.
    const leadsToCloud = home() === 'cloud' && needs.onLocal()
    if (leadsToCloud) await window.leave()
    // A window that shows something else stays there.
    const background = atServer || leadsToCloud || !needs.onLocal()
    const hasLeft = await leave({ background })
    if (leadsToCloud && stays()) window.showCloud()
    return hasLeft
  }

  async function backToServer(): Promise<boolean> {
    try {
      if ((await needs.showServer()) !== false) return true
      log('local profiles: the window did not go back to the server that is home')
    } catch (error) {
      log(`local profiles: the server that is home did not open (${reasonOf(error)})`)
    }
    return false
  }

  async function putAway(id: string): Promise<boolean> {
    const folder = folderOf(id)
    if (!existsSync(folder)) return true
    if (isInUse(folder)) {
      log(`local profiles: ${id} not removed (a server runs on its folder)`)
      return false
    }
    try {
      await needs.trash(folder)
      return true
    } catch (error) {
      log(`local profiles: ${id} could not go to the Trash (${reasonOf(error)})`)
    }
    try {
      renameSync(folder, join(profilesDir(dataDir()), `.removed-${id}-${now()}`))
      return true
    } catch {
      return false
    }
  }
}

/** Also by a server that somebody started by hand, or one that outlived the app which started it. */
const isInUse = (folder: string) =>
  [folder, childLeaseDir(folder)].some((dir) => describeDataDirLease(dir).state === 'alive')
