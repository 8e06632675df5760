import './app-turn.ts'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { startScreen } from '../../platform/linux/display/test-screen.ts'
import { openWorld } from '../../server/world.ts'
import { freePort, freshHome, NOTHING_AHEAD, startApp, until } from './app.ts'
import { pagesAt } from './devtools.ts'
import { startSession } from './session.ts'

/**
 * For the person to pause, for the first page to have the network to itself, and between two looks at a place. One that
 * other tests keep busy may take its time to answer: it isn't away.
 */
const WAITS = {
  ...NOTHING_AHEAD,
  'app/updates/updater.ts': { FIRST_CHECK_MS: 1_000 },
  'cloud/home-window/open-place.ts': { LOOK_MS: 10_000 },
  'presence/notifications/bot-picture.ts': { PICTURE_MS: 60_000 },
  'moves/bot-moves/between-places/place-moves.ts': { PLACE_WAIT_MS: 1_000 },
  'moves/one-home/copy-to-freeze.ts': { QUIET_MS: 1_000 },
  'moves/one-home/ways-home/questions.ts': { QUIET_MS: 1_000 },
  'phone/account/control-plane-client.ts': { HEALTH_MS: 30_000 },
  'phone/secure-address/secure-address.ts': { CHECKS_MS: 10_000, CHECK_MS: 5_000 },
  'presence/observation/observed-window.ts': { SAMPLE_MS: 500, WINDOW_MS: 3_000 },
  'presence/observation/window-in-progress.ts': { MIN_OBSERVED_S: 1 },
  'organization/packages/retries.ts': { FIRST_MS: 1_000 },
  'organization/packages/reports.ts': { TOGETHER_MS: 100 },
  'places/places-together/own-servers.ts': { EVERY_MS: 2_000 },
  'places/places-together/place-lists.ts': { START_QUIET_MS: 1_000 },
  'places/servers/server-probe.ts': { ANSWER_MS: 60_000 },
  'phone/companion/companion.ts': { END_MS: 500 },
  'places/ssh-servers/ssh-launch.ts': { LAUNCH_WAIT_MS: 5_000 },
}

/** What the app is told of its world; folders and the screen are a test's own. */
const OF_WORLD = [
  'HTTPS_PROXY',
  'NO_PROXY',
  'NODE_EXTRA_CA_CERTS',
  'KIV_CLOUD_ORIGIN',
  'KIV_CLOUDFLARED_PATH',
  'KIV_COLLECTOR_KEY',
  'KIV_COLLECTOR_URL',
  'KIV_COMPOSIO_BROKER_URL',
  'KIV_CONTROL_PLANE_URL',
  'KIV_TAILSCALE_PATH',
  'KIV_WORLD_RUNS',
]

/** An app that isn't started from its sources. */
interface Installed {
  readonly command: readonly string[]
  readonly env: Readonly<Record<string, string>>
}

/**
 * The real app in a world of its own: a screen, a keyring, a browser, the hosted service and whatever a test adds. Unless
 * this computer is to be lent, its person has paused that: it signs in at their Clouds at any moment, and tests count that.
 */
export async function startWorld(
  t: TestContext,
  {
    isLent = false,
    hasControlPlane = false,
    isHeard = false,
    keepsBackups = false,
    env: more = {},
  }: {
    isLent?: boolean
    /** By which phones reach this computer from anywhere. */
    hasControlPlane?: boolean
    /** The makers hear what the app tells them. */
    isHeard?: boolean
    /** An organization has a storage for them, which the app reaches by the name that such storages have. */
    keepsBackups?: boolean
    env?: Readonly<Record<string, string>>
  } = {},
) {
  const screen = await startScreen({ manager: true })
  t.after(screen.stop)
  const home = freshHome()
  if (!isLent) {
    mkdirSync(join(home.folder, 'Marlzelk'))
    const paused = { version: 1, records: {}, automatic: { paused: true } }
    writeFileSync(join(home.folder, 'Marlzelk/computer-sharing.json'), JSON.stringify(paused))
  }
  const session = await startSession(t, home.folder)
  const world = await openWorld({ home: home.folder })
  t.after(world.close)
  // Bots there work until then.
  t.after(home.remove)
  const hosted = await world.hosted()
  const controlPlane = hasControlPlane ? await world.controlPlane() : undefined
  const collector = isHeard ? await world.collector() : undefined
  const organization = keepsBackups ? await world.organization({ name: 'Acme Works' }) : undefined
  const environment = Object.entries(await world.environment()).filter(([name]) => OF_WORLD.includes(name))
  const port = await freePort()
  const env = { ...session.env, HOME: home.folder, ...Object.fromEntries(environment), CI: '', ...more }

  /** The app, whether or not it lives to show anything. */
  function launch(args: readonly string[] = [], installed?: Installed) {
    const own = { ...env, ...installed?.env, KIV_TEST_DEVTOOLS_PORT: String(port) }
    const app = startApp(home, args, own, WAITS, installed?.command)
    t.after(() => app.kill('SIGKILL'))
    return app
  }

  /** The code that was mailed last. */
  function mailedCode({ dataDir }: { readonly dataDir: string } = hosted): string {
    const mail = readFileSync(join(dataDir, 'mail.log'), 'utf8').trim().split('\n').at(-1) ?? ''
    return JSON.parse(mail).code
  }

  /** Does what the person does in the browser that the app opened. */
  async function approve(email: string) {
    const address = await until('the browser', () => session.pages().at(-1))
    const { origin, pathname, searchParams } = new URL(address)
    const body = JSON.stringify({ ...Object.fromEntries(searchParams), email })
    await world.fetch(`${origin}${pathname}/device`, { method: 'POST', body })
  }

  return {
    world,
    hosted,
    controlPlane,
    organization,
    /** All that the makers were told. */
    told: collector?.told ?? [],
    launch,
    home,
    /** In the app's own folder. */
    file: (name: string) => join(home.folder, 'Marlzelk', name),
    async start({
      args = [],
      showing = 'Your team is at home',
      installed,
    }: {
      args?: readonly string[]
      showing?: string
      installed?: Installed
    } = {}) {
      const app = launch(args, installed)
      const pages = pagesAt(port)
      const page = await pages.showing(showing)
      const account = (call: string) =>
        page.run(`fwb.cloudAccount.${call}()`) as Promise<{ status: string; message?: string }>
      const becomes = (status: string) => until(status, async () => (await account('state')).status === status)
      /** By a mailed code, which counts at once, or by the page that opens in the person's browser. */
      async function signIn(email: string, by: 'code' | 'browser' = 'code') {
        // Nothing begins while the app still looks whether a sign-in was saved.
        await until('the question who signs in', async () => {
          const { status, message } = await account('state')
          return status === 'signed-out' && message !== 'restoring'
        })
        if (by === 'browser') {
          await account('begin')
          return approve(email)
        }
        await page.run(`fwb.cloudAccount.signInStart('${email}')`)
        await page.run(`fwb.cloudAccount.signInVerify('${mailedCode()}')`)
      }
      /** As the page on screen would ask its server. */
      const post = (route: string, body: object) =>
        page.run(`fetch('${route}', {
          method: 'POST', headers: { 'content-type': 'application/json' }, body: '${JSON.stringify(body)}',
        }).then(({ ok }) => ok)`)
      return { app, pages, page, post, account, becomes, signIn }
    },
    /** For other programs of this person's. */
    sessionEnv: session.env,
    /** The addresses that the browser was given. */
    opened: session.pages,
    showNotes: session.showNotes,
    showTray: session.showTray,
    closeKeyring: session.closeKeyring,
    openKeyring: session.openKeyring,
    mailedCode,
    approve,
  }
}
