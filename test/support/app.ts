import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'

const path = (file: string) => fileURLToPath(new URL(`../../${file}`, import.meta.url))
const [ownOptions, boot] = [path('scripts/own-options'), path('desktop/boot.js')]
const shorterWaits = new URL('shorter-waits.js', import.meta.url).href

/** Milliseconds that a test has the app wait instead, by the file and the name of the constant that says how many they are. */
export type Waits = Readonly<Record<string, Readonly<Record<string, number>>>>

/**
 * What the app readies ahead, so that the next window or menu opens at once: each is a page of the engine's, and few tests
 * ever need it. It comes as soon as it is asked for.
 */
export const NOTHING_AHEAD: Waits = {
  'linux/desk/sheets.ts': { start: 600_000 },
  'linux/pages/pages.ts': { quiet: 600_000 },
  'linux/profiles/permissions.ts': { drawing: 600_000 },
}

/** A person's computer on which nothing of the app was ever stored. */
export function freshHome(wishes: object = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'home-'))
  const dataDir = join(folder, 'data')
  mkdirSync(dataDir)
  // This person wants nothing to move: drawing a wheel that turns keeps a processor busy, and nobody sees it.
  mkdirSync(join(folder, 'gtk-3.0'))
  writeFileSync(join(folder, 'gtk-3.0/settings.ini'), '[Settings]\ngtk-enable-animations=0\n')
  const wish = (more: object) => writeFileSync(join(dataDir, 'development-server.json'), JSON.stringify(more))
  wish({ record: true, ...wishes })
  const read = (path: string) => (existsSync(join(folder, path)) ? readFileSync(join(folder, path), 'utf8') : '')

  return {
    folder,
    /** Changes how the server behaves. */
    wish,
    /** The launch's log, without its times. */
    log: () => read('Marlzelk/logs/server.log').replace(/^\[[^\]]*\] /gm, ''),
    /** What the server was asked, told and started with. */
    record: () =>
      read('data/development-server.log')
        .split('\n')
        // The last one may be half written.
        .slice(0, -1)
        .map((line) => JSON.parse(line)),
    // An engine that was just ended may still be writing to its cache.
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 9 }),
  }
}
export type Home = ReturnType<typeof freshHome>

/** The runtime of an app that waits as its test wishes. */
export const shortWaitingRuntime = [process.execPath, `--import=${shorterWaits}`]

/** The real app in a process of its own, as a person starts it, or by what they installed. */
export function startApp(
  home: Home,
  args: readonly string[] = [],
  env: Record<string, string> = {},
  waits?: Waits,
  installed?: readonly string[],
) {
  const { NODE_COMPILE_CACHE: compiled } = process.env
  const [program = '', ...start] = installed ?? [
    ownOptions,
    ...(waits ? shortWaitingRuntime : [process.execPath]),
    boot,
  ]
  const child = spawn(program, [...start, ...args], {
    env: {
      ...process.env,
      // It runs with flags by which it can't use what the tests compiled, nor they what it did.
      ...(compiled && { NODE_COMPILE_CACHE: join(compiled, 'app') }),
      XDG_CONFIG_HOME: home.folder,
      // Its servers begin with nothing but what the runtime reads. By this, tests find all that runs on this home.
      NODE_TEST_HOME: home.folder,
      KIV_DATA_DIR: join(home.folder, 'data'),
      // Nobody looks, and looking for a graphics card keeps the processor busy at each start.
      KIV_LINUX_GPU: 'off',
      ...(waits && { SHORTER_WAITS: JSON.stringify(waits) }),
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const said: string[] = []
  for (const output of [child.stdout, child.stderr]) createInterface(output).on('line', (line) => said.push(line))
  return {
    child,
    pid: child.pid as number,
    said,
    kill: (signal: NodeJS.Signals) => child.kill(signal),
    ended: ended(child),
  }
}

async function ended(child: ChildProcess): Promise<number | string> {
  const [code, signal] = await once(child, 'close')
  return signal ?? code
}

export async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return port
}

/**
 * Waits for what a test expects; fails with these words when it never comes. What takes a while is looked for less often:
 * each look keeps the app and its pages busy.
 */
export async function until<Found>(
  what: string,
  find: () => Found | Promise<Found>,
  limitMs = 180_000,
): Promise<NonNullable<Found>> {
  const start = Date.now()
  for (;;) {
    const found = await find()
    if (found) return found
    const waited = Date.now() - start
    if (waited > limitMs) throw new Error(`waited in vain for ${what}`)
    await new Promise((next) => setTimeout(next, Math.min(20 + waited / 10, 250)))
  }
}
