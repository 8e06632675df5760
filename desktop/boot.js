// @ts-check
// The entry. It is plain JavaScript and turns on the compile cache before the app's TypeScript is loaded: a relaunch then
// reads every module as it was compiled, without its types. Taking them out of one file alone takes 60 ms.

// The runtime's own modules come compiled, but for its usual flags alone, and some of those change below. So whatever the
// engine's start needs of them is loaded first.
import 'node:child_process'
import 'node:cluster'
import 'node:crypto'
import 'node:dns'
import 'node:dns/promises'
import 'node:fs'
import 'node:fs/promises'
import 'node:net'
import 'node:perf_hooks'
import 'node:sqlite'
import 'node:stream'
import 'node:stream/promises'
import 'node:timers/promises'
import 'node:util'
import 'node:worker_threads'
import * as nodeModule from 'node:module'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { setFlagsFromString } from 'node:v8'
import product from '../package.json' with { type: 'json' }
import { configFolder, makePrivate } from '../platform/linux/life/config-folder.js'
import { becomePerson } from '../platform/linux/life/person.js'
import { fetchNewPackages, setUp } from './app/launch/new-packages.js'
import { forgetOthersAppImage, startCommandIn } from './app/launch/start-command.js'
import { mainCompileCacheDir } from './ground/compile-cache-folder.js'

process.getBuiltinModule('node:http') // Imported, it would load a second HTTP client.

const codeStart = performance.now()
const { env } = process
// Where nobody hears it any more, or it goes to a file on a full disk, a second line would end the app.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
// At this signal the runtime opens a port to debuggers. A program that the person keeps in a sandbox may send it, and then
// every program on this computer could do there what the person can. `npm start` has the runtime itself leave it alone: it
// would hear the signal before this line.
process.on('SIGUSR1', () => {})
becomePerson(env, product.productName)
// The person's, which `scripts/own-options` has kept from this process. The programs that it opens for them have them again.
if (env.KIV_NODE_OPTIONS) env.NODE_OPTIONS = env.KIV_NODE_OPTIONS
delete env.KIV_NODE_OPTIONS

const root = fileURLToPath(new URL('..', import.meta.url))
forgetOthersAppImage(env, root)
const startCommand = startCommandIn(env)
const entry = 'com.marlzelk.app'
const icon = fileURLToPath(new URL('app/resources/app-icon.png', import.meta.url))
const packages = fetchNewPackages({ root, env })
if (packages === 'fetched') {
  // The runtime is one of them.
  process.execve?.(startCommand[0] ?? '', [...startCommand, ...process.argv.slice(2)])
}
if (packages === 'missing') {
  const { createNativeText } = await import('./ground/words/native-text.ts')
  const { languageTag } = await import('../platform/linux/life/language-tag.ts')
  const why = createNativeText({ system: () => languageTag(env) }).t('native.boot.offline')
  console.error(why)
  const { lastWord } = await import('../platform/linux/bus/last-word.ts')
  await lastWord({ app: product.productName, entry, icon, env }, why).catch(() => {})
  process.exit(1)
}

// A start makes much that is soon of no use. Kept small, the room for that is cleared more often, and the app takes 12 MB
// less for as long as it runs.
setFlagsFromString('--semi-space-growth-factor=1')
// The last of the runtime's compilers takes 6 MB as soon as it is used at all. It gets what stays busy, not what is busy
// during the start alone.
setFlagsFromString('--invocation-count-for-turbofan=100000')
setFlagsFromString('--no-concurrent-osr')

// Where the person has Node.js use their proxy, what is for this computer's own server, keys too, would go there.
const direct = env.no_proxy ?? env.NO_PROXY ?? ''
if ((env.http_proxy || env.HTTP_PROXY) && direct !== '*') env.no_proxy = `${direct},localhost,127.0.0.1`

// Threads for files and for names. With the usual four, four questions to a dead disk would hold up all other files.
env.UV_THREADPOOL_SIZE ??= '64'

const packaged = env.KIV_DEVELOPMENT !== '1'
const userData = join(configFolder(env), product.productName)
makePrivate(userData)
const cache = mainCompileCacheDir({ packaged, userData, resourcesPath: root, env })
const { ENABLED, ALREADY_ENABLED } = nodeModule.constants.compileCacheStatus
const status = cache && nodeModule.enableCompileCache(cache).status
let isAllCompiled = status !== undefined

// The app's modules name each other by their files, so there is nothing to look for: that halves the time they take to
// load. Packages are found as ever, but only once: dozens of modules name the same ones.
/** @type {Map<string, nodeModule.ResolveFnOutput>} */
const packagesFound = new Map()
let imports = 0
nodeModule.registerHooks({
  resolve(specifier, { parentURL = '', importAttributes }, next) {
    imports += 1
    if (imports % 200 === 0) letGoOfCompiled()
    if (parentURL.includes('/node_modules/')) return next(specifier)
    if (!specifier.startsWith('.')) {
      const found = packagesFound.get(specifier) ?? { ...next(specifier), shortCircuit: true }
      packagesFound.set(specifier, found)
      return found
    }
    const format = specifier.endsWith('.ts') ? 'module-typescript' : specifier.endsWith('.json') ? 'json' : 'module'
    return { url: new URL(specifier, parentURL).href, format, importAttributes, shortCircuit: true }
  },
})

/**
 * What the runtime reads of its cache, it keeps until that is written. Let go of meanwhile, each module gets the room of one
 * before it, and the app takes 8 MB less for as long as it runs. A start that finds little there would write a lot: it does
 * so once it is over.
 */
function letGoOfCompiled() {
  if (!isAllCompiled) return
  const begun = performance.now()
  nodeModule.flushCompileCache()
  isAllCompiled = performance.now() - begun < 10
}

await import('./this-computer/server-child/own-listeners.ts')
const { beginLinuxShell } = await import('../platform/linux/begin.ts')
const { createFolders } = await import('../platform/linux/life/folders.ts')
const { beginLaunch } = await import('./app/launch/begin-launch.ts')

/** @type {import('./app/launch/begin-launch.ts').Launching | undefined} */
let launching
/**
 * Whoever starts the app from an icon sees no output, so the launch's log has it too.
 * @param {string} line
 */
const tell = (line) => {
  console.error(line)
  launching?.log(line)
}
process.on('uncaughtExceptionMonitor', (error) => launching?.log(`unexpected: ${error.stack ?? error}`))

const begun = beginLinuxShell({
  facts: { packaged, name: product.productName, version: product.version },
  folder: createFolders({ userData, app: root, resources: root, env }),
  entry,
  icon,
  windowIcon: fileURLToPath(new URL('app/resources/window-icon.png', import.meta.url)),
  command: startCommand,
  args: process.argv.slice(2),
  log: (line) => tell(`[platform] ${line}`),
})

try {
  launching = await beginLaunch(begun)
  if (launching) {
    if (packages === 'older') (await import('../platform/linux/life/restart.ts')).startAfterEnd([setUp(root)])
    const { cloudTarget } = await import('./cloud/cloud-account/cloud-target.ts')
    const { vouchForServers } = await import('./places/servers/vouched-servers.ts')
    await vouchForServers({ path: join(userData, cloudTarget(env).environments), switches: begun.life.switches })
    // The engine comes up while the app loads.
    if (!launching.hidden) await begun.startEngine()
    const { serverAhead } = await import('./this-computer/server-child/server-child-entry.ts')
    if (packaged) begun.ahead.begin('marlzelk-server', serverAhead({ resourcesPath: root, userData }))
    const { createLaunchTimes } = await import('./presence/telemetry/launch-times.ts')
    const { watchLaunchWork } = await import('./presence/telemetry/launch-work.ts')
    const times = createLaunchTimes({ work: watchLaunchWork() })
    times.mark('codeStart', codeStart)
    const { startApp } = await import('./main.ts')
    const { completeShell } = await import('../platform/linux/shell.ts')
    startApp(await completeShell(begun), launching, { times })
  }
} catch (error) {
  const why = error instanceof Error ? error.message : String(error)
  tell(why)
  const { aboutDisk } = await import('./app/launch/about-disk.ts')
  const { createNativeText } = await import('./ground/words/native-text.ts')
  const { t } = createNativeText({ system: () => begun.life.switches.read('accept-lang') })
  const plain = aboutDisk(error, t)
  if (plain) console.error(plain)
  await begun.sayWhy(plain ?? why)
  process.exit(1)
}

if (cache && (status === ENABLED || status === ALREADY_ENABLED)) {
  const settle = async () => {
    const { settleCompileCache } = await import('./app/launch/compile-cache.ts')
    settleCompileCache({ module: nodeModule, root: cache })
  }
  setTimeout(settle, 10_000).unref()
}
