import type { PermissionRequest, Profile } from '../../profiles.ts'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { runInOwnWorld } from '../pages/features/own-world.ts'
import type { Asker } from './asks.ts'
import { portOf } from './cookies.ts'
import type { Extension } from './extension.ts'
import type { Question } from './question.ts'

type Rules = Parameters<Profile['setPermissions']>[0]
type Wish = Pick<PermissionRequest, 'name' | 'mediaTypes'>

/** What the engine has a closed gate for, by the engine's name for it. */
const gates = {
  microphone: { name: 'media', mediaTypes: ['audio'] },
  camera: { name: 'media', mediaTypes: ['video'] },
  notifications: { name: 'notifications' },
  clipboard: { name: 'clipboard-read' },
  keyboard: { name: 'keyboardLock' },
} as const satisfies Readonly<Record<string, Wish>>

/** What a page may look up, by its name in the Permissions standard. */
const standard: Readonly<Record<string, Wish>> = {
  microphone: gates.microphone,
  camera: gates.camera,
  notifications: gates.notifications,
  'clipboard-read': gates.clipboard,
  'clipboard-write': { name: 'clipboard-sanitized-write' },
  'pointer-lock': { name: 'pointerLock' },
  'keyboard-lock': gates.keyboard,
  'screen-wake-lock': { name: 'screen-wake-lock' },
}

/** Milliseconds in which a page that has loaded may still be drawing itself for the first time. */
const drawing = 1000

/** What the engine's protocol and its settings call a gate, where that is something else. */
const otherNames: Readonly<Record<string, string>> = { clipboard: 'clipboard-read', keyboard: 'keyboard-lock' }

/** A partition's permissions. The engine's gates are closed to every site; one opens when the rules say yes to it. */
export function createPermissions({
  extension,
  inSettings,
  engine,
  inMemory,
  log,
}: {
  extension: Extension
  /** Runs a script on the page of the engine's settings, for the gate that the extension has no key to. */
  inSettings(script: string): Promise<void>
  /** Given where the extension may not run. The engine's protocol opens gates in the app's own session alone. */
  engine: Pick<Engine, 'root'> | undefined
  inMemory: boolean
  log: (line: string) => void
}) {
  const scope = inMemory ? 'incognito_session_only' : 'regular'
  const open = new Set<string>()
  /** Were open when the engine ended: it may remember them, or not. */
  const doubtful = new Set<string>()
  let rules: Rules | undefined
  let setting = Promise.resolve()
  let letsOpen = false

  /** Opens or closes gates for a site. Settles when the engine has them so. */
  function set(site: string, wanted: ReadonlyMap<string, boolean>): Promise<void> {
    const changes = new Map<string, boolean>()
    for (const [gate, yes] of wanted) {
      const key = `${gate} ${site}`
      if (!doubtful.delete(key) && open.has(key) === yes) continue
      if (yes) open.add(key)
      else open.delete(key)
      changes.set(gate, yes)
    }
    if (changes.size)
      setting = setting
        .then(() => (engine ? setByProtocol(engine, site, changes) : setByExtension(site, changes)))
        .then(
          () => {},
          (error) => {
            for (const gate of wanted.keys()) open.delete(`${gate} ${site}`)
            log(`permissions of ${site} not set: ${error.message}`)
          },
        )
    return setting
  }

  async function setByExtension(site: string, changes: ReadonlyMap<string, boolean>) {
    const calls = [...changes].flatMap(([gate, yes]) => {
      const details = { primaryPattern: patternOf(site), setting: yes ? 'allow' : 'block', scope }
      return gate === 'keyboard' ? [] : `chrome.contentSettings.${gate}.set(${JSON.stringify(details)})`
    })
    if (calls.length) await extension(`Promise.all([${calls}]).then(() => true)`)
    const keyboard = changes.get('keyboard')
    if (keyboard !== undefined) await inSettings(holdKeyboard(site, keyboard))
  }

  /** The engine answers in the order in which it was told. */
  function holdKeyboard(site: string, yes: boolean) {
    const name = otherNames.keyboard
    const wish = [site, '', name, yes ? 'allow' : 'block', inMemory]
    return `new Promise((done) => {
      globalThis.cr = { webUIResponse: done }
      chrome.send('setCategoryPermissionForPattern', ${JSON.stringify(wish)})
      chrome.send('getDefaultValueForContentType', ['set', '${name}'])
    })`
  }

  /** A driven page opens windows at any moment, as after its server's answer. The rule for openings says what becomes of each. */
  function letOpen() {
    if (letsOpen) return
    letsOpen = true
    const details = { primaryPattern: '<all_urls>', setting: 'allow', scope }
    extension(`chrome.contentSettings.popups.set(${JSON.stringify(details)}).then(() => true)`).catch((error) => {
      letsOpen = false
      log(`driven pages may open no windows: ${error.message}`)
    })
  }

  /** Brings a site's gates in line with what the rules say at once. What is open may be in use: only a new document closes it. */
  function check(page: EnginePage, url: string, when: 'leaving' | 'loaded' | 'question') {
    const site = siteOf(url)
    if (!rules || !site) return
    const wanted = Object.entries(gates).map(
      ([gate, wish]) => [gate, rules?.check({ page, url, isMainFrame: true, ...wish }) ?? false] as const,
    )
    return set(site, new Map(wanted.filter(([, yes]) => yes !== (when === 'leaving'))))
  }

  return {
    set(given: Rules) {
      rules = given
    },
    engineEnded() {
      for (const key of open) doubtful.add(key)
      open.clear()
      letsOpen = false
    },
    prepare(page: EnginePage, session: Session) {
      session.on(
        'Page.frameStartedNavigating',
        ({ frameId, url }) => void (page.frame(frameId)?.main && check(page, url, 'leaving')),
      )
      // A redirect may have led elsewhere.
      session.on('Page.frameNavigated', ({ frame }) => void (frame.parentId || check(page, frame.url, 'leaving')))
      // Opening them takes a page of our own, which would keep this one waiting. What it asks for earlier opens at once.
      session.on('Page.loadEventFired', () => {
        setTimeout(() => {
          if (!page.alive()) return
          if (page.options.driven) letOpen()
          check(page, page.url(), 'loaded')
        }, drawing).unref()
      })
    },
    /**
     * The engine has no gate for the pointer. A page that has it without our yes got past our question, and keeps the
     * person's clicks from the whole desktop: it ends.
     */
    keepPointer(page: EnginePage, session: Session) {
      const taken = `addEventListener('pointerlockchange', () => document.pointerLockElement && tell(0), true)`
      runInOwnWorld(session, 'pointer', taken, (_, from) => {
        const frame = page.frame(from.frame)
        const wish = { page, name: 'pointerLock', url: frame?.url() ?? '', isMainFrame: frame?.main ?? false }
        if (!rules?.check(wish)) session.send('Page.crash')
      })
    },
    async answer(question: Question, { page, frame }: Asker): Promise<boolean> {
      const url = frame.url()
      const isMainFrame = frame.main
      if (question.what === 'check') {
        const wish = standard[question.name]
        if (!wish) return true // the engine's own answer is right: no
        if (isMainFrame) await check(page, url, 'question')
        return rules?.check({ page, url, isMainFrame, ...wish }) ?? false
      }

      const kinds =
        question.what === 'media' ? (['audio', 'video'] as const).filter((kind) => question[kind]) : undefined
      const wish = { name: question.what, ...(kinds && { mediaTypes: kinds }) }
      // Read before the person answers: the page may show another site by then.
      const site = siteOf(page.url())
      const yes = (await rules?.ask({ page, url, isMainFrame, ...wish })) === true
      // A frame uses what the whole page is allowed, so its "no" must not take that away.
      if (!site || (!yes && !isMainFrame)) return false
      const concerned = Object.entries(gates).filter(
        ([, gate]: [string, Wish]) =>
          gate.name === wish.name && (!kinds || kinds.some((kind) => gate.mediaTypes?.includes(kind))),
      )
      await set(site, new Map(concerned.map(([gate]) => [gate, yes])))
      return yes
    },
  }
}

/** Told by way of a page, the engine would forget it with that one. */
async function setByProtocol(engine: Pick<Engine, 'root'>, origin: string, changes: ReadonlyMap<string, boolean>) {
  const root = await engine.root()
  for (const [gate, yes] of changes) {
    const permission = { name: otherNames[gate] ?? gate }
    await root.send('Browser.setPermission', { permission, setting: yes ? 'granted' : 'denied', origin })
  }
}

/** The part of an address that permissions go by. */
function siteOf(url: string): string | undefined {
  return /^https?:/.test(url) ? URL.parse(url)?.origin : undefined
}

/** Always with a port: without one, the engine takes the pattern for every port of the host. */
function patternOf(site: string): string {
  const url = new URL(site)
  return `${url.protocol}//${url.hostname}:${portOf(url)}/*`
}
