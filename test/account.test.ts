import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

interface Place {
  readonly id: string
  readonly name: string
}

test('the person signs this computer in, has their Clouds among the places, and a sign-out leaves nothing', async (t) => {
  const { world, hosted, home, file, start } = await startWorld(t)
  await world.cloud({ name: 'My Cloud' })
  const cloud = await world.cloud({ name: 'Lab' })
  const team = await world.cloud({ name: 'Acme', kind: 'team' })
  const signIn = file('cloud-account-custom.bin')

  /** What this computer's server was told of the pages that a sign-in includes, each time. */
  const pagesAccess = () =>
    home.record().flatMap(({ message }) => (message?.type === 'marlzelk:included-pages' ? [message.access] : []))

  const first = await start()
  await first.signIn('ana@example.com', 'browser')
  await first.becomes('connected')
  assert.equal(statSync(signIn).mode & 0o777, 0o600)
  assert.doesNotMatch(readFileSync(signIn, 'latin1'), /kiv_device_|ana@/)
  assert.equal(hosted.asked().find(({ url }) => url.endsWith('/authorize'))?.who, 'nobody')
  const sending = (await first.page.run('fwb.cloudSendPage.notice()')) as { running: boolean }
  assert.equal(sending.running, false)
  await until('access to pages', () => pagesAccess().at(-1)?.url.startsWith(hosted.origin))

  const places = () => JSON.parse(readFileSync(file('environments-custom.json'), 'utf8'))
  await until('the Clouds among the places', () => existsSync(file('environments-custom.json')) && places())
  const { environments, activeId } = places()
  assert.deepEqual(
    [environments.map(({ name }: { name: string }) => name), activeId],
    [['My Cloud', 'Acme', 'Lab'], 'local'],
  )

  const [slow, id] = ['Acme', 'Lab'].map((wanted) => environments.find(({ name }: Place) => name === wanted)?.id)
  // The way to the place clicked before is ready only once the person has chosen another.
  hosted.wish({ wishes: [{ at: 'POST /api/cloud/desktop/teams/', times: 1, after: 2_000 }] })
  const click = (place: string) => void first.page.run(`fwb.environments.switch('${place}')`).catch(() => {}) // Its page is gone before it answers.
  click(slow)
  await until('the way there', () => team.asked().some(({ url }) => url === '/api/auth/session'))
  click(id)
  const lab = await first.pages.showing('Signed in as its owner')
  assert.equal(places().activeId, id)
  assert.doesNotMatch(JSON.stringify(cloud.asked()), /[2-9A-Z]{4}(-[2-9A-Z]{4}){2}/)
  void lab.run('fwb.workspaces.menu()').catch(() => {})
  await first.pages.pick('This computer', 'Connect to another computer…')
  await first.pages.showing('Your team is at home')

  assert.deepEqual(
    team.asked().filter(({ url }) => url.startsWith('/pair')),
    [],
  )

  first.app.kill('SIGKILL')
  await first.app.ended
  const told = pagesAccess().length
  const second = await start()
  await second.becomes('connected')
  await until('access to pages for the new server', () => pagesAccess().length > told)
  // The service takes its time to hear of it, and the person quits at once.
  hosted.wish({ wishes: [{ at: 'DELETE ', after: 1_000 }] })
  void second.account('signOut').catch(() => {})
  await until('the sign-out', () => !existsSync(signIn))
  await until('its end for the server', () => pagesAccess().at(-1) === null)
  second.app.kill('SIGTERM')
  await second.app.ended
  assert.deepEqual(
    readdirSync(file('')).filter((name) => name.startsWith('cloud-account')),
    [],
  )
  assert.equal(hosted.asked().filter(({ method }) => method === 'DELETE').length, 1)
  assert.equal(home.log().match(/[2-9A-Z]{4}(-[2-9A-Z]{4}){2}/), null)
})
