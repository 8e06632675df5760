import { mkdir, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { Pictures } from '../../../platform/pictures.ts'
import type { OwnLauncher } from '../../../platform/windows.ts'
import { validAppId } from '../../app/links/app-links.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf, succeeds } from '../../ground/steps.ts'
import { createTurns } from '../../ground/turns.ts'
import { pngSize } from './icons.ts'
import {
  entriesOf,
  type InstalledApp,
  type InstalledApps,
  type InstalledFile,
  installedAppsFile,
} from './installed-apps.ts'
import type { Launcher, LauncherSystem } from './launcher-system.ts'
import { letterTile } from './letter-tile.ts'
import { launcherName } from './names.ts'
import { createOwnLaunchers } from './own-launchers.ts'

interface InstallRequest {
  readonly id: string
  readonly name: string
  readonly iconPng?: Uint8Array | undefined
  /** It goes on the Desktop, too. */
  readonly desktopShortcut: boolean
}

/** An installed app as pages learn of it. */
interface ShownApp {
  readonly id: string
  readonly name: string
  readonly path: string | null
  readonly desktop: boolean
}

type Refusal = 'unavailable' | 'invalid-id' | 'taken' | 'failed' | 'not-installed' | 'no-desktop'
type Installed = { readonly ok: true; readonly app: ShownApp } | { readonly ok: false; readonly reason: Refusal }
/** `left` has what lies there still, since it is no longer the app's or couldn't be removed. */
type Removed =
  | { readonly ok: true; readonly removed: boolean; readonly left?: readonly string[] }
  | { readonly ok: false; readonly reason: 'invalid-id' }

interface Needs {
  readonly system: LauncherSystem
  /** Whether launchers can be made here. What is there can be taken away in any case. */
  readonly available: boolean
  /** The installer's own, in the app's data. */
  readonly folder: string
  /** For what is only needed while a launcher is written. */
  readonly work: string
  /** The person's Desktop, where there is one. */
  readonly findDesktop: () => Promise<string | undefined>
  /** The data folders that apps are from. */
  readonly dataDirs: {
    readonly usual: string
    running(): string
    /** Whether the person still has it, even where its disk is away. */
    isListed(dir: string): boolean
  }
  readonly pictures: Pictures
  readonly trash: (path: string) => Promise<unknown>
  readonly log: Log
}

export type AppInstaller = ReturnType<typeof createAppInstaller>

/**
 * Puts saved apps among the person's programs and on their Desktop, and takes them away. What lies there is replaced or
 * removed only while it says itself that it is this app's: the person may have put something of their own in its place.
 */
export function createAppInstaller(needs: Needs) {
  const { system, available, folder, work, findDesktop, dataDirs, pictures, trash } = needs
  const log: Log = (line) => needs.log(`[app-install] ${line}`)
  const installed = installedAppsFile(folder, needs.log)
  const { isOwn, ownOf, isAmong, isFree, freeName, isInPlace, remove, removeAll, sweep } = createOwnLaunchers({
    system,
    trash,
    log,
  })
  const { inTurn } = createTurns()

  return {
    available: () => available,

    /** Again for an app that is installed: it takes the new name and picture. */
    installApp: ({ id, name, iconPng, desktopShortcut }: InstallRequest): Promise<Installed> =>
      inTurn(async () => {
        if (!available) return refuse('unavailable')
        if (!validAppId(id)) return refuse('invalid-id')
        const apps = installed.read()
        const before = apps[id]
        const written = await writeLauncher(apps, id, launcherName(name), iconPng).catch((error) => {
          log(`could not install ${id}: ${reasonOf(error)}`)
          return 'failed' as const
        })
        if (typeof written === 'string') return refuse(written)

        const itemsBefore = itemsOf(before)
        const desktop = desktopShortcut || itemsBefore.length > 0 ? await findDesktop() : undefined
        const keptItems = await ownOf(id, itemsBefore)
        let items: readonly InstalledFile[] = []
        // One that the person has deleted doesn't come back with a new name.
        if (desktopShortcut || keptItems.length > 0) {
          const item = await writeItem(apps, id, written, desktop)
          if (typeof item === 'string') log(`${id} kept its Desktop item as it was: ${item}`)
          items = typeof item === 'string' ? keptItems : [item]
        }
        const app = { ...written, files: [...written.files, ...items] }
        for (const file of before?.files ?? []) if (!(await isAmong(app.files, file))) await remove(id, file, desktop)
        installed.write({ ...apps, [id]: app })
        return { ok: true, app: shown(id, app, items.length > 0) }
      }),

    uninstallApp: (id: string): Promise<Removed> =>
      inTurn(async () => {
        if (!validAppId(id)) return refuse('invalid-id')
        const apps = installed.read()
        return apps[id] ? removed(await uninstall(apps, id)) : { ok: true, removed: false }
      }),

    addToDesktop: (id: string): Promise<Installed> =>
      inTurn(async () => {
        if (!available) return refuse('unavailable')
        if (!validAppId(id)) return refuse('invalid-id')
        const apps = installed.read()
        const app = apps[id]
        if (!app || !(await isOwn(id, launcherOf(app)))) return refuse('not-installed')
        if ((await ownOf(id, itemsOf(app))).length > 0) return { ok: true, app: shown(id, app, true) }
        const item = await writeItem(apps, id, app, await findDesktop())
        if (typeof item === 'string') return refuse(item)
        installed.write({ ...apps, [id]: { ...app, files: [...withoutItems(app), item] } })
        return { ok: true, app: shown(id, app, true) }
      }),

    removeFromDesktop: (id: string): Promise<Removed> =>
      inTurn(async () => {
        if (!validAppId(id)) return refuse('invalid-id')
        const apps = installed.read()
        const app = apps[id]
        const items = itemsOf(app)
        if (!app || items.length === 0) return { ok: true, removed: false }
        const left = await removeAll(id, items, await findDesktop())
        installed.write({ ...apps, [id]: { ...app, files: withoutItems(app) } })
        return removed(left)
      }),

    /** Those whose launchers are there as the app wrote them. */
    installedApps: (): Promise<readonly ShownApp[]> =>
      inTurn(async () => {
        const all: ShownApp[] = []
        if (!available) return all
        for (const [id, app] of entriesOf(installed.read()))
          if (await isOwn(id, launcherOf(app))) all.push(shown(id, app, (await ownOf(id, itemsOf(app))).length > 0))
        return all
      }),

    /** Under which launcher an app's window stands, where it has one. */
    windowDetails: (id: string): Promise<OwnLauncher | undefined> =>
      inTurn(async () => {
        const app = available && validAppId(id) ? installed.read()[id] : undefined
        return app && system.taskbar?.(launcherFor(id, app), pictures.read)
      }),

    /** The data folder that an installed app is from. */
    dataDirOf(id: string): string | undefined {
      const app = installed.read()[id]
      return app && (app.dataDir ?? dataDirs.usual)
    },

    /**
     * Takes away the launchers of apps that are no more. `ids` has all apps of the data folder that is open; without a list
     * nobody knows, and nothing goes.
     */
    cleanup: (ids: unknown): Promise<readonly string[]> =>
      inTurn(async () => {
        if (!Array.isArray(ids)) return []
        let apps = installed.read()
        const hasItems = entriesOf(apps).some(([, app]) => itemsOf(app).length > 0)
        const desktop = hasItems ? await findDesktop() : undefined
        const isOver = ([id, { dataDir = dataDirs.usual }]: readonly [string, InstalledApp]) =>
          !ids.includes(id) && (isSame(dataDir, dataDirs.running()) || !dataDirs.isListed(dataDir))
        const gone = entriesOf(apps)
          .filter(isOver)
          .map(([id]) => id)
        for (const id of gone) {
          await uninstall(apps, id)
          apps = installed.read()
        }
        await succeeds(rm(work, { recursive: true, force: true }))
        for (const place of [system.folder, desktop]) if (place) await sweep(place)
        return gone
      }),

    /** Launchers that name the app's old place get the new one. */
    refreshTargets: (): Promise<readonly string[]> =>
      inTurn(async () => {
        const { target } = system
        if (!available || target === undefined) return []
        const apps = installed.read()
        const stale = entriesOf(apps).filter(([, app]) => app.target !== target)
        const desktop = stale.some(([, app]) => itemsOf(app).length > 0) ? await findDesktop() : undefined
        const renewed: [string, InstalledApp][] = []
        for (const [id, app] of stale) if (await renew(id, app, desktop)) renewed.push([id, { ...app, target }])
        if (renewed.length > 0) installed.write({ ...apps, ...Object.fromEntries(renewed) })
        return renewed.map(([id]) => id)
      }),
  }

  /** False where one can't be written now: the others don't wait for it, and the next start tries again. */
  async function renew(id: string, app: InstalledApp, desktop: string | undefined): Promise<boolean> {
    let isWhole = true
    for (const file of app.files) {
      if (file.kind === 'icon' || !isInPlace(file.path, desktop) || !(await isOwn(id, file))) continue
      try {
        await system.write(file.path, { ...launcherFor(id, app), onDesktop: file.desktop === true })
      } catch (error) {
        log(`${file.path} starts the app where it was before: ${reasonOf(error)}`)
        isWhole = false
      }
    }
    return isWhole
  }

  async function writeLauncher(
    apps: InstalledApps,
    id: string,
    name: string,
    png: unknown,
  ): Promise<InstalledApp | 'taken'> {
    await mkdir(system.folder, { recursive: true })
    const file = system.fileOf?.(id)
    const chosen = file ? name : await freeName(apps, id, system.folder, name)
    const path = join(system.folder, file ?? `${chosen}${system.ending}`)
    if (!chosen || !(await isFree(id, path))) return 'taken'

    try {
      const icon = await makeIcon(id, chosen, png)
      const others = entriesOf(apps).flatMap(([other, app]) => (other === id ? [] : app.windowClass))
      const windowClass = system.windowClass?.({ id, name: chosen }, others)
      const isWritten = await system.write(path, { id, name: chosen, icon, windowClass, onDesktop: false })
      if (!isWritten) return 'taken'
      const dataDir = dataDirs.running()
      return {
        name: chosen,
        files: [
          { path, kind: system.kind },
          ...(icon && system.icon.folder ? [{ path: icon, kind: 'icon' as const }] : []),
        ],
        ...(system.target !== undefined && { target: system.target }),
        ...(windowClass && { windowClass }),
        ...(!isSame(dataDir, dataDirs.usual) && { dataDir }),
      }
    } finally {
      await succeeds(rm(work, { recursive: true, force: true }))
    }
  }

  /** A launcher without a picture of its own is one all the same. */
  async function makeIcon(id: string, name: string, png: unknown): Promise<string | undefined> {
    try {
      return await system.icon.make(id, await pictureOf(id, name, png))
    } catch (error) {
      log(`no icon for ${id}: ${reasonOf(error)}`)
      return undefined
    }
  }

  async function pictureOf(id: string, name: string, png: unknown): Promise<Uint8Array> {
    const { side } = system.icon
    if (!pngSize(png)) return pictures.fromPixels(...letterTile({ id, name, side })).png()
    // A large one is made small elsewhere, while the app's windows go on.
    const small = await pictures.readSmall(png as Uint8Array, side)
    const square = small.resize({ width: side, height: side }).png()
    return pngSize(square) ? square : (png as Uint8Array)
  }

  /** Another copy of the app's launcher, on the Desktop. Answers why there is none. */
  async function writeItem(
    apps: InstalledApps,
    id: string,
    app: InstalledApp,
    desktop: string | undefined,
  ): Promise<InstalledFile | 'no-desktop' | 'taken' | 'failed'> {
    if (!desktop) return 'no-desktop'
    try {
      const chosen = await freeName(apps, id, desktop, app.name)
      if (!chosen) return 'taken'
      const path = join(desktop, `${chosen}${system.ending}`)
      const launcher = launcherFor(id, app)
      const name = system.fileOf ? app.name : chosen
      const isWritten = await system.write(path, { ...launcher, name, onDesktop: true })
      return isWritten ? { path, kind: system.kind, desktop: true } : 'taken'
    } catch (error) {
      log(`could not put ${id} on the Desktop: ${reasonOf(error)}`)
      return 'failed'
    }
  }

  async function uninstall(apps: InstalledApps, id: string): Promise<readonly string[]> {
    const files = apps[id]?.files ?? []
    const left = await removeAll(id, files, files.some(({ desktop }) => desktop) ? await findDesktop() : undefined)
    const { [id]: _, ...others } = apps
    installed.write(others)
    return left
  }

  function launcherFor(id: string, app: InstalledApp): Launcher {
    const launcher = launcherOf(app)
    const icon = app.files.find(({ kind }) => kind === 'icon')?.path
    return {
      id,
      name: app.name,
      icon: icon ?? (launcher && system.icon.inside?.(launcher.path)),
      windowClass: app.windowClass,
    }
  }
}

const refuse = <Reason extends Refusal>(reason: Reason) => ({ ok: false, reason }) as const
const removed = (left: readonly string[]) => ({ ok: true, removed: true, ...(left.length > 0 && { left }) }) as const

const itemsOf = (app: InstalledApp | undefined) => app?.files.filter(({ desktop }) => desktop) ?? []
const withoutItems = (app: InstalledApp) => app.files.filter(({ desktop }) => !desktop)
const launcherOf = (app: InstalledApp) => app.files.find(({ kind, desktop }) => kind !== 'icon' && !desktop)
const shown = (id: string, app: InstalledApp, desktop: boolean): ShownApp => ({
  id,
  name: app.name,
  path: launcherOf(app)?.path ?? null,
  desktop,
})

const isSame = (one: string, other: string) => resolve(one) === resolve(other)
