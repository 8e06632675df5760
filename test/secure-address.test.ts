import assert from 'node:assert/strict'
import { readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { request } from 'node:https'
import { connect } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

interface AccountState {
  readonly status: string
  readonly endpoint?: string
  readonly message?: string
}
interface LinkState {
  readonly pairing?: { readonly code: string }
  readonly managedConnection: { readonly status: string }
}

/** Whether a program listens there. */
const isTaken = (port: number) =>
  new Promise<boolean>((settle) => {
    const socket = connect(port, '127.0.0.1', () => {
      socket.destroy()
      settle(true)
    }).once('error', () => settle(false))
  })

/** What the programs that serve the address were started with. Those of other apps are in other networks. */
const serving = () =>
  readdirSync('/proc').flatMap((pid) => {
    try {
      if (readlinkSync(`/proc/${pid}/ns/net`) !== readlinkSync('/proc/self/ns/net')) return []
      const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
      return /guardian-main|control-plane\/connector/.test(command) ? command : []
    } catch {
      return []
    }
  })

test('a phone elsewhere reaches this computer by its secure address, for as long as the person has one', async (t) => {
  const { start, controlPlane, mailedCode, world, home, file, closeKeyring, openKeyring } = await startWorld(t, {
    hasControlPlane: true,
  })
  assert.ok(controlPlane)
  const { page: first, pages, app } = await start()
  await first.run("location.href = '/settings/phone'").catch(() => {})
  const page = await pages.showing('From any network')
  const account = (call: string) => page.run(`fwb.companionAccount.${call}`) as Promise<AccountState>
  const link = (call: string) => page.run(`fwb.companion.${call}`) as Promise<LinkState>
  const connection = async () => (await link('state()')).managedConnection
  /** Types into the row with this button, once that is there, and clicks it. */
  const send = (button: string, text: string) =>
    until(`"${button}"`, () =>
      page.run(`(() => {
        const form = [...document.querySelectorAll('form')].find(({ innerText }) => innerText.includes('${button}'))
        if (!form) return false
        form.querySelector('input').value = '${text}'
        form.querySelector('button').click()
        return true
      })()`),
    )
  async function signIn(email: string) {
    await send('Send a code', email)
    await until('a code', () => page.run(`document.body.innerText.includes('A code is on its way')`))
    // They look elsewhere for their mail.
    await page.run('isLeft = true; location.reload()')
    await until('the page to be back', () => page.run('!window.isLeft'))
    await send('Sign in', '0000 0000')
    await until('a word on it', () => page.run(`document.body.innerText.includes('That code is not valid')`))
    for (const section of ['plan', 'phone'])
      await page.run(
        `history.pushState(null, '', '/settings/${section}'); dispatchEvent(new PopStateEvent('popstate'))`,
      )
    const code = mailedCode(controlPlane)
    await send('Sign in', `${code.slice(0, 4)} ${code.slice(4)}`)
    await until('the address', async () => (await connection()).status === 'ready')
    return account('state()')
  }
  const ca = readFileSync((await world.environment()).NODE_EXTRA_CA_CERTS ?? '')
  /** As a phone does, from wherever it is. */
  const ask = (url: string, { token = '', body }: { token?: string; body?: object } = {}) =>
    new Promise<{ token?: string; bots?: unknown[] }>((settle, fail) => {
      const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
      const asking = request(url, { ca, headers, agent: false, method: body ? 'POST' : 'GET' })
      asking.once('response', async (answer) => settle(JSON.parse((await answer.toArray()).join(''))))
      asking.once('error', fail)
      asking.end(body && JSON.stringify(body))
    })

  await link("start(['wifi'])")
  const { status, endpoint } = await signIn(' Me@Example.COM ')
  assert.equal(status, 'ready')
  const { pairing } = await link('pairing(true)')
  const { token } = await ask(`${endpoint}/api/pair`, { body: { code: pairing?.code, deviceName: 'Phone' } })
  /** How many bots the phone sees there; none where nobody lets it in. */
  const bots = (at = '') =>
    ask(`${at}/api/bots`, { token }).then(
      (answer) => answer.bots?.length ?? 0,
      () => 0,
    )
  assert.equal(await bots(endpoint), 1)

  // What lets others in stands nowhere in the clear: every secret begins with the system's own mark, or holds one.
  assert.deepEqual(readdirSync(file('managed-companion-tunnel')), [])
  const texts = [
    JSON.stringify([await account('state()'), await link('state()')]),
    home.log(),
    ...serving(),
    ...plainFiles(file('')),
  ]
  for (const text of texts) assert.doesNotMatch(text, /kiv_(account|installation|connector)_|eyJvcmlnaW4i/)

  // Somebody's page in between is not this app.
  controlPlane.wish({ wishes: [{ at: 'ADDRESS', answer: { proxy: 200 } }] })
  await link('stop()')
  assert.deepEqual([serving(), await isTaken(8812)], [[], false])
  await until('a word on it', () => page.run(`document.body.innerText.includes('Nobody comes by it now')`))
  await link("start(['relay'])")
  account('prepare()').catch(() => {})
  await until('another try', async () => {
    // A guardian may still be on its way out, but the next one begins nothing before.
    assert.ok(serving().filter((command) => !command.includes('guardian-main')).length <= 1)
    return (await connection()).status === 'retrying'
  })
  controlPlane.wish({})
  await until('the address', async () => (await connection()).status === 'ready')

  // An account that is gone lets go of this computer.
  controlPlane.people().refuse('me@example.com')
  assert.match((await account('signOut()')).message ?? '', /^Your sign-in expired/)
  assert.equal(await bots(endpoint), 0)
  assert.equal((await account('signOut()')).status, 'signed-out')
  const next = await signIn('you@example.com')
  assert.equal(next.status, 'ready')

  app.kill('SIGKILL')
  await until('the end of all that serves the address', async () => !serving().length && !(await isTaken(8812)), 5_000)
  // The keyring opens only once the app has given up on it.
  await closeKeyring()
  await start()
  await until('the end of the wait', () => home.log().includes('credential store unreadable'))
  await openKeyring()
  await until('the phone to be in again', async () => (await bots(next.endpoint)) === 1)
})

/** All that lies in a folder but is no program's cache. */
function plainFiles(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && statSync(join(folder, entry.name)).size < 2 ** 20)
    .map(({ name }) => readFileSync(join(folder, name), 'latin1'))
}
