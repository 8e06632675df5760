import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { thisComputer } from '../../../test/support/signed-in.ts'
import { createCloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { SavedSignInStore } from '../cloud-account/session-reads.ts'
import { createAccounts } from './accounts.ts'

const DAY_MS = 86_400_000

/** Both files of sign-ins, which outlive a launch. */
interface Files {
  active: unknown
  saved: unknown
}

/** The accounts of one computer with the real service, in one process and in made-up time. */
export async function createMadeUpAccounts(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'accounts-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  await clock.pass(DAY_MS)
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  const hosted = await world.hosted()
  const files: Files = { active: null, saved: null }
  /** Whom the window has things of, as it is known from launch to launch. */
  const inWindow = new Set<string>()
  /** What was written, called and asked, in order. */
  const seen: string[] = []
  let askedBefore = 0
  /** What is about to happen and matches the first fails; what matches the second is the last thing that this launch does. */
  const spoil = { what: /^$/, killAt: /^$/ }
  const facts = { hold: undefined as string | undefined, look() {}, goodbyes: (): unknown => undefined }

  async function see(what: string) {
    seen.push(what)
    facts.look()
    if (spoil.killAt.test(what)) await new Promise(() => {})
    if (spoil.what.test(what)) throw new Error(`no ${what}`)
  }
  const emailOf = (record: unknown): string => Object(record).account?.email.split('@')[0] ?? 'none'
  const store = (name: keyof Files, told: (value: unknown) => string): SavedSignInStore => ({
    async read() {
      if (spoil.what.test(`read ${name}`)) throw new Error('locked')
      return structuredClone(files[name])
    },
    async write(value) {
      await see(`${name}: ${value === null ? 'gone' : told(value)}`)
      files[name] = structuredClone(value)
    },
  })

  /** One launch of the app. */
  async function launch() {
    const active = store('active', emailOf)
    const options = {
      openBrowser: async (url: string) => void pages.push(url),
      ...thisComputer(world, hosted),
      log: (line: string) => void lines.push(line),
    }
    const pages: string[] = []
    let follow = () => {}
    const lines: string[] = []
    const client = createCloudAccountClient({ ...options, store: active, onState: () => follow() })
    const name = (id: string | undefined) =>
      hosted
        .accounts()
        .get(id ?? '')
        ?.email.split('@')[0] ?? 'nobody'
    const accounts = createAccounts({
      active,
      saved: store('saved', (value) => Object(value).accounts.map(emailOf).join(' ')),
      client: () => client,
      makeClient: (needs) => createCloudAccountClient({ ...options, ...needs }),
      origin: hosted.origin,
      holding: () => facts.hold,
      handOver: {
        note: ({ from }) => see(`note ${name(from)}`),
        ask() {},
        stopWork: ({ from }) => see(`stop ${name(from)}`),
        goodbyes: () => facts.goodbyes(),
        async takeAway({ from }) {
          await see(`take away ${name(from)}`)
          inWindow.clear()
        },
        bringBack: ({ account }) => see(`bring back ${name(account.id)}`),
        placeWindow: () => see('window'),
        forget: (id) => see(`forget ${name(id)}`),
        tell: () => see('tell'),
        isHere: (id) => void inWindow.add(id),
        async onlyFor(id) {
          const others = [...inWindow].filter((other) => other !== id)
          for (const other of others) {
            await see(`take away ${name(other)}`)
            inWindow.delete(other)
          }
          return others.length > 0
        },
        keepOnly() {},
      },
      watchClicks: () => () => false,
      now: clock.now,
      log: options.log,
    })
    await client.start()
    follow = accounts.follow
    await accounts.start()

    /** The newest code that was mailed. */
    const code = () =>
      JSON.parse(readFileSync(join(hosted.dataDir, 'mail.log'), 'utf8').trim().split('\n').at(-1) ?? '').code
    return {
      client,
      accounts,
      pages,
      lines,
      code,
      async add(who: string) {
        await accounts.addStart(`${who}@example.org`)
        return accounts.addVerify(code())
      },
      /** The person approves this computer on the page that the browser shows. */
      async approve(who: string) {
        const body = JSON.stringify({
          code: URL.parse(pages.at(-1) ?? '')?.searchParams.get('code'),
          email: `${who}@example.org`,
        })
        await world.fetch(`${hosted.origin}/cloud/desktop/device`, { method: 'POST', body })
        await clock.pass(5_000)
      },
      /** Who is in use, and who waits. */
      who: () =>
        [client.state().account?.email, ...accounts.others().map(({ email }) => email)].flatMap(
          (email) => email?.split('@')[0] ?? [],
        ),
      id: (who: string) => hosted.accounts().of(`${who}@example.org`).id,
    }
  }

  return {
    world,
    hosted,
    clock,
    files,
    spoil,
    facts,
    launch,
    /** What happened since the last look. */
    seen: () => seen.splice(0),
    /** What the service was asked since the last look, and by whom. */
    asked() {
      const all = hosted.asked()
      const news = all.slice(askedBefore)
      askedBefore = all.length
      return news.map(({ method, url, id = '' }) => {
        const who = hosted.accounts().get(hosted.accounts().device(id)?.accountId ?? '')
        return `${method} ${url.split('/').at(-1)} ${who?.email.split('@')[0]}`
      })
    },
    /** Every sign-in so far, such as "one live". */
    signIns: () =>
      hosted
        .accounts()
        .signIns()
        .map((one) => one.replace('@example.org', '')),
  }
}
