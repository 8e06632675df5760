import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { cloudTarget } from '../desktop/cloud/cloud-account/cloud-target.ts'
import { jsonFile } from '../desktop/ground/json-file.ts'
import about from '../package.json' with { type: 'json' }
import { plugInPhone } from '../server/phone/phone.ts'
import { openWorld } from '../server/world.ts'
import { shortWaitingRuntime } from '../test/support/app.ts'
import { newerRelease } from './newer-release.ts'
import { ownDesktop } from './own-desktop.ts'
import { tailscaleSwitch } from './tailscale-switch.ts'
import { talkLink } from './talk-link.ts'
import { virtualDesktops } from './virtual-desktops.ts'
import { welcomeAda } from './welcome-ada.ts'

/** This computer's end of the way to Garage. */
const GARAGE_PORT = 47_100

/**
 * Runs the app in a world of its own: Clouds, a server and the hosted service, all on this machine. It lives in a home
 * folder beside the person's, so that the next run finds everything as it was.
 */
const world = await openWorld({ home: process.env.KIV_WORLD || join(homedir(), '.marlzelk-development') })
const [hosted, acme, myCloud, office, garage, attic, ...others] = await Promise.all([
  world.hosted(),
  world.organization({ name: 'Acme Works' }),
  world.cloud({ name: 'My Cloud' }),
  world.server({ name: 'Office', version: '0.0.8' }),
  world.behindSsh({ name: 'Garage' }),
  world.ownMachine({ name: 'Attic' }),
  world.cloud({ name: 'Studio' }),
  world.cloud({ name: 'Acme', kind: 'team' }),
])
await world.controlPlane()
const desk = await world.otherComputer({ name: 'Desk' })
await welcomeAda(world, office)
office.wish({ latest: '0.0.9' })
hosted.clouds().change(myCloud.identity(), { moves: true })
await world.collector(({ body: { event, properties } }) => console.log('The makers hear:', event, properties))
// Nobody here takes payments but the service's own page, which the app turns to when it finds no checkout.
hosted.wish({ wishes: [{ at: 'POST /api/cloud/desktop/checkout', answer: { status: 404 } }] })

// As while a release is on its way: the server of the one before is the newest.
attic.registry.offer('0.0.9')

const environment = await world.environment()
const saved = join(world.home, '.config/Marlzelk', cloudTarget(environment).environments)
if (!existsSync(saved)) jsonFile(saved).write({ version: 2, environments: [garage.savedAt(GARAGE_PORT)] })
/** Whoever uses this port is one of My Cloud's browsers. */
const throughHere = `socks5h://127.0.0.1:${await myCloud.openSocks()}`
const ends: (() => unknown)[] = []
const end = (run: () => unknown) => void ends.push(run)
const desktop = await ownDesktop(world.home, end)
const phone = plugInPhone(join(world.home, 'world/phone'))
world.tailscale.change({ state: 'Running' })
const tailscale = await tailscaleSwitch(world.tailscale, end)
/** With "--talk", the app follows the rules of macOS, where a key calls the person's bot. */
const isTalk = process.argv.includes('--talk')
const talk = isTalk ? await talkLink(join(world.home, 'world/talk'), end) : undefined
const desktops = [...(await virtualDesktops(end)), `${hosted.origin}/desktop?token=${randomUUID()}`]

/** For a browser, or for "Add a place" in the app. */
function showLinks() {
  const links = [myCloud, office, ...others].map(({ name, origin, admit }) => [name, `${origin}/pair#code=${admit()}`])
  const services = [
    ['Hosted service', hosted.origin],
    ['Organization', acme.origin],
  ]
  for (const [name = '', link] of [...services, ...links]) console.log(name.padEnd(16), link)
  console.log('Each link lets you in once. Press Enter for new ones.')
  console.log(`Garage is behind SSH, and its page asks for this code: ${garage.admit()}`)
  console.log('Type "cut" to cut its line, and "mend" to mend it.')
  console.log(`Go online as My Cloud’s browsers do: curl --proxy ${throughHere} localhost:5173`)
  for (const address of desktops) console.log('Another desktop ', address)
  console.log('Tailscale       ', tailscale, '(turns it off and on)')
  if (talk) console.log('Talk            ', talk.address, '(holds the key and speaks)')
  console.log(`Another computer, "Desk", is at ${desk.address} and takes this code: ${desk.code()}`)
  console.log('Type "away" to turn it off, and "back" to turn it on.')
  console.log('The computer "attic" has nothing on it yet: set a server up there in Settings, under "Your places".')
  console.log('Type "update" to publish this app’s version of that server, and "broken" for one that doesn’t start.')
}
showLinks()
createInterface(process.stdin).on('line', async (typed) => {
  if (typed === 'cut') await garage.line.stop()
  else if (typed === 'mend') await garage.line.start()
  else if (typed === 'away') await desk.stop()
  else if (typed === 'back') await desk.start()
  else if (typed === 'update') attic.registry.offer(about.version)
  else if (typed === 'broken') attic.registry.offer(about.version, { isBroken: true })
  else showLinks()
})

const args = process.argv.slice(2).filter((arg) => arg !== '--talk')
/** With "--release", the app is one that people install, and a newer one is out. "deb" makes it a Debian package. */
const installed = args[0] === '--release' ? await newerRelease(world, { packageType: args[1] }) : undefined
/** With "--observe", programs are told apart as on macOS, and the learning service hears of each minute. */
const observed = args.includes('--observe') && {
  KIV_FOREGROUND_HELPER: join(import.meta.dirname, '../server/names-programs.js'),
  SHORTER_WAITS: JSON.stringify({ 'presence/observation/observed-window.ts': { WINDOW_MS: 60_000 } }),
}
const runtime = observed ? shortWaitingRuntime : [process.execPath]
const [program = '', ...start] = installed?.command ?? [...runtime, 'desktop/boot.js', ...args]
const app = spawn(program, start, {
  stdio: ['ignore', 'pipe', 'inherit'],
  env: {
    ...{ ...process.env, ...desktop, KIV_ADB_PATH: phone.bridge, ...environment },
    ...{ ...talk?.env, ...installed?.env, ...observed },
  },
})
app.stdout.pipe(process.stdout)
const patient = () => {}
process.on('SIGINT', patient) // The app hears it too, and ends in its own time.
app.on('exit', () => process.off('SIGINT', patient))
// An app that starts itself again, as it does when the bots come home, goes on writing there.
app.on('close', async (code) => {
  await world.close()
  for (const end of ends) await end()
  process.exit(code ?? 1)
})
