import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

const one = 'one@example.org'
const two = 'two@example.org'

interface Place {
  readonly id: string
  readonly name: string
  readonly email?: string
}

test('a click on another account’s place puts that account in use, and finds nothing of the one before', async (t) => {
  const { world, hosted, home, file, start, mailedCode } = await startWorld(t)
  await world.cloud({ name: 'Studio', of: [one] })
  const myCloud = await world.cloud({ name: 'My Cloud', of: [two] })
  await world.cloud({ name: 'Acme', kind: 'team' })

  const first = await start()
  await first.signIn(one)
  await first.becomes('connected')

  /** The sheet of accounts, over whatever the window shows. */
  async function sheet({ page, pages }: typeof first) {
    await page.run('fwb.accountSheet.open()')
    const { run } = await pages.showing('Another account')
    const places = async () => ((await run('fwb.workspaces.places()')) as { places: Place[] }).places
    return {
      run,
      shown: async () => (await places()).map(({ name, email = '' }) => `${name} ${email}`.trim()),
      async open(name: string) {
        const place = (await places()).find((other) => other.name === name)
        return run(`fwb.workspaces.open('${place?.id}')`)
      },
    }
  }
  let seen = 0
  /** What the service was asked since the last look, and in whose name. */
  function asked() {
    const news = hosted.asked().slice(seen)
    seen += news.length
    // What the app reports by itself comes at any moment.
    const wanted = news.filter(({ url }) => !/\/(pages|connected-apps|me|move-status|updates-consent)$/.test(url))
    return wanted.map(({ method, url, id = '' }) => {
      const { email } = hosted.accounts().ofDevice({ role: 'device', id })
      return `${method} ${url.split('/').at(-1)} ${email}`
    })
  }

  const { run, shown, open } = await sheet(first)
  await until('the first account’s places', async () => (await shown()).length === 3)
  await open('Acme')
  await first.pages.showing('Signed in as its member')
  await run(`fwb.accounts.addStart('${two}')`)
  seen = hosted.asked().length
  const added = await run(`fwb.accounts.addVerify('${mailedCode()}')`)
  assert.equal(Object(added).outcome, 'switched')
  assert.deepEqual(await shown(), ['This computer', `Studio ${one}`, `My Cloud ${two}`, `Acme ${two}`])
  assert.equal(statSync(file('cloud-accounts-custom.bin')).mode & 0o777, 0o600)

  // The account's files need a sign-in at its My Cloud.
  const isSignedIn = () => hosted.asked().some(({ url }, at) => at >= seen && url.endsWith('/desktop/pairing'))
  await until('that sign-in', isSignedIn)
  // The window was signed in there as somebody else.
  seen = hosted.asked().length
  await open('Acme')
  // On a slow computer, the app asks how the account is meanwhile.
  assert.deepEqual(
    asked().filter((one) => one !== `GET session ${two}`),
    [`POST pairing ${two}`],
  )
  assert.deepEqual(await open('Studio'), { outcome: 'switched' })
  assert.deepEqual(asked(), [`GET session ${one}`, `POST pairing ${one}`])
  assert.deepEqual(await shown(), ['This computer', `Studio ${one}`, `Acme ${one}`, `My Cloud ${two}`])

  // The app is killed in the middle of a change.
  hosted.wish({ wishes: [{ at: 'GET /api/cloud/desktop/session', kill: first.app.pid }] })
  open('My Cloud').catch(() => {})
  await first.app.ended
  hosted.wish({})
  // Nobody knows whose the bots on this computer are, so none may go there by itself.
  hosted.clouds().change(myCloud.identity(), { moves: true })
  const second = await start()
  await second.becomes('connected')
  const after = await sheet(second)
  await until('both accounts', async () => (await after.shown()).length === 4)
  assert.deepEqual(await after.shown(), ['This computer', `Studio ${one}`, `My Cloud ${two}`, `Acme ${two}`])

  assert.equal(existsSync(file('one-home.json')), false)

  await hosted.stop()
  const { active } = Object(await after.run('fwb.accounts.list()'))
  const left = Object(await after.run(`fwb.accounts.signOut('${active.id}')`))
  assert.deepEqual([active.email, left.outcome, left.view.active.email], [two, 'signed-out', one])
  assert.match(home.log(), /accounts: signed out here only \(/)
  assert.equal(existsSync(file('cloud-accounts-custom.bin')), false)
  assert.doesNotMatch(home.log() + readFileSync(file('account-places-custom.json'), 'utf8'), /kiv_device_/)

  const signOut = `[...document.querySelectorAll('button')].findLast((one) => one.textContent === 'Sign out')`
  await after.run(`(${signOut}.focus(), ${signOut}.click())`)
  await until('the keyboard at the way back in', () =>
    after.run(`document.activeElement.textContent === 'Sign in to Zelk Cloud'`),
  )
})

test('the sheet of places asks before it removes one, says when a Cloud is ready, and why accounts can’t change', async (t) => {
  const { world, hosted, file, start, mailedCode } = await startWorld(t)
  const studio = await world.cloud({ name: 'Studio', of: [one] })
  mkdirSync(dirname(file('environments-custom.json')), { recursive: true })
  const office = { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example.org' }
  writeFileSync(file('environments-custom.json'), JSON.stringify({ version: 2, environments: [office] }))
  const saved = () => readFileSync(file('environments-custom.json'), 'utf8')

  const { page, pages, account, signIn, becomes } = await start()
  await signIn(one)
  await becomes('connected')
  await page.run('fwb.accountSheet.open()')
  const { run } = await pages.showing('Another account')
  const press = (words: string) =>
    until(words, () =>
      run(`(() => {
        const button = [...document.querySelectorAll('button')].findLast((one) => one.textContent.includes('${words}'))
        button?.click()
        return button !== undefined
      })()`),
    )

  await press('More about Office')
  await press('Remove…')
  await pages.showing('Remove Office?')
  assert.match(saved(), /Office/)
  await press('Yes, remove it')
  const { run: inBox } = await pages.showing('Removed here, but not signed out there')
  await inBox(`document.querySelector('button').click()`)
  await pages.showing('Keep them at the side')
  assert.doesNotMatch(saved(), /Office/)

  // While the sheet is in front, no note says so.
  await press('Add a place')
  await run(`fwb.cloudAdd.start('pro', 'Client B')`)
  const { adding } = Object(await account('state'))
  await hosted.clouds().setUp(adding.cloudId)
  await account('refresh')
  await pages.showing('“Client B” is ready')
  await press('Back')

  // Once its sign-in has ended, there is more to do about an account than to sign out.
  hosted.wish({
    wishes: [{ at: 'GET /api/cloud/desktop/session', answer: { status: 401, body: { error: 'invalid_token' } } }],
  })
  await account('refresh')
  await pages.showing(`Sign in again as ${one}`)
  hosted.wish({})
  await account('refresh')

  // The bots are on their way, and My Cloud takes its time.
  studio.wish({ wishes: [{ at: 'PUT /api/cloud-send/kind', after: 600_000 }] })
  hosted.clouds().change(studio.identity(), { moves: true })
  await account('refresh')
  await until('the bots', () => studio.asked().some(({ url }) => url.includes('/api/cloud-send/kind')))
  await run(`fwb.accounts.addStart('${two}')`)
  await run(`fwb.accounts.addVerify('${mailedCode()}')`)
  await press(two)
  await pages.showing('Change accounts once they have arrived')
})
