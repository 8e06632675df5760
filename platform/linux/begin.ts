import { join } from 'node:path'
import type { Facts, Folder } from '../life.ts'
import { createSchemes } from './bus/scheme.ts'
import { createChildAhead } from './children/child-ahead.ts'
import { createEngine } from './engine/start-engine.ts'
import { languageTag } from './life/language-tag.ts'
import { createLife } from './life/life.ts'
import { createBlankPages } from './pages/blank-pages.ts'
import { createProfiles } from './profiles/profiles.ts'

export interface LinuxShellOptions {
  readonly facts: Facts
  readonly folder: (name: Folder) => string
  /** The app's name among desktop entries and window classes. */
  readonly entry: string
  /** The app's icon, a PNG file. */
  readonly icon: string
  /** The same for window lists, 128 pixels wide: shrinking the large one holds up each start. */
  readonly windowIcon: string
  /** What starts this app, without its arguments. */
  readonly command: readonly string[]
  readonly args: string[]
  readonly env?: NodeJS.ProcessEnv
  readonly log: (line: string) => void
}

export type Begun = ReturnType<typeof beginLinuxShell>

/**
 * The first things of a start, and no more: whether this process may run, and the engine, which takes longer to come
 * up than all the rest takes to load.
 */
export function beginLinuxShell(options: LinuxShellOptions) {
  const { facts, folder, entry, icon, command, args, env = process.env, log } = options
  const locale = languageTag(env)
  // The engine itself knows only the languages of its installed packs.
  const switches = new Map([['accept-lang', locale]])
  const engineFolder = join(folder('data'), 'engine')
  const engine = createEngine({ folder: engineFolder, switches, ...testPort(env), log })
  const profiles = createProfiles({ engine, folder: engineFolder, locale, log })
  const blanks = createBlankPages({ engine, flags: profiles.flags, log })
  const { life, events, emptied, complete, screenGone } = createLife({
    facts,
    folder,
    command,
    args,
    switches,
    locale,
    engineVersion: engine.version,
    claimScheme: createSchemes({ entry, name: facts.name, icon, command, env, log }).claimScheme,
    log,
  })

  const sayWhy = async (why: string) => {
    const { lastWord } = await import('./bus/last-word.ts')
    await lastWord({ app: facts.name, entry, icon, env }, why).catch(() => {})
  }

  engine.onOff((reason) => {
    log(`${reason} The app ends.`)
    process.exitCode = 1
    void sayWhy(reason).finally(life.quit)
  })

  const ahead = createChildAhead()

  return {
    options,
    env,
    engine,
    profiles,
    blanks,
    life,
    events,
    emptied,
    complete,
    screenGone,
    sayWhy,
    startEngine,
    ahead,
  }

  /**
   * For a start that is sure to show a window. Wait for it: what follows keeps the process busy for a while. Fails where
   * the disk is full or can't be written, since the engine would then show nothing.
   */
  async function startEngine() {
    await profiles.opened()
    await profiles.flags(undefined)
    blanks.keepSpare(undefined)
    await new Promise((done) => setImmediate(done))
  }
}

/** Through this port a test drives every page as a person would. So can any other program: it is for tests alone. */
function testPort({ KIV_TEST_DEVTOOLS_PORT: port }: NodeJS.ProcessEnv): { port?: number } {
  return port ? { port: Number(port) } : {}
}
