import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { openWorld } from '../server/world.ts'
import { ownDesktop } from './own-desktop.ts'
import { welcomeAda } from './welcome-ada.ts'

/**
 * Runs the app in a world of its own: Clouds, a server and the hosted service, all on this machine. It lives in a home
 * folder beside the person's, so that the next run finds everything as it was.
 */
const world = await openWorld({ home: process.env.KIV_WORLD || join(homedir(), '.marlzelk-development') })
const [hosted, myCloud, office, ...others] = await Promise.all([
  world.hosted(),
  world.cloud({ name: 'My Cloud' }),
  world.server({ name: 'Office' }),
  world.cloud({ name: 'Studio' }),
  world.cloud({ name: 'Acme', kind: 'team' }),
])
await welcomeAda(world, office)
hosted.clouds().change(myCloud.identity(), { moves: true })
// Nobody here takes payments but the service's own page, which the app turns to when it finds no checkout.
hosted.wish({ wishes: [{ at: 'POST /api/cloud/desktop/checkout', answer: { status: 404 } }] })

/** For a browser, or for "Add a server" in the app. */
function showLinks() {
  const links = [myCloud, office, ...others].map(({ name, origin, admit }) => [name, `${origin}/pair#code=${admit()}`])
  for (const [name = '', link] of [['Hosted service', hosted.origin], ...links]) console.log(name.padEnd(16), link)
  console.log('Each link lets you in once. Press Enter for new ones.')
}
showLinks()
createInterface(process.stdin).on('line', showLinks)

const ends: (() => unknown)[] = []
const desktop = await ownDesktop((end) => ends.push(end))
const app = spawn(process.execPath, ['desktop/boot.js', ...process.argv.slice(2)], {
  stdio: ['ignore', 'pipe', 'inherit'],
  env: { ...process.env, ...desktop, ...(await world.environment()) },
})
app.stdout.pipe(process.stdout)
const patient = () => {}
process.on('SIGINT', patient) // The app hears it too, and ends in its own time.
app.on('exit', () => process.off('SIGINT', patient))
// An app that starts itself again, as it does when the bots come home, goes on writing there.
app.on('close', async (code) => {
  await world.close()
  for (const end of ends) end()
  process.exit(code ?? 1)
})
