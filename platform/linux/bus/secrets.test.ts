import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { startOwnBus } from './own-bus.ts'
import { createSecrets } from './secrets.ts'

async function world(t: TestContext) {
  const own = await startOwnBus(t)
  const path = '/org/freedesktop/secrets'
  const home = join(own.folder, 'home')
  const folder = join(own.folder, 'data')
  mkdirSync(home)
  const bus = own.connect()
  const service = { service: 'org.freedesktop.secrets', path, face: 'org.freedesktop.Secret.Service' }
  const login = `${path}/collection/login`

  /** Nobody is there to type it. */
  async function withPassword(member: string, signature: string, value: unknown) {
    const { Variant } = (await import('dbus-native')).default
    const [, session] = await bus.call(service, 'OpenSession', 'sv', ['plain', new Variant('s', '')])
    const secret = [session, Buffer.alloc(0), Buffer.from('password'), 'text/plain']
    const inside = { ...service, face: 'org.gnome.keyring.InternalUnsupportedGuiltRiddenInterface' }
    const [answer] = await bus.call(inside, member, `${signature}(oayays)`, [value, secret])
    return answer
  }

  return {
    folder,
    stopBus: own.stop,
    /** A keyring that answers nothing: it ends as soon as it is asked, or what this ends. */
    async startBrief(end?: () => void) {
      function handler() {
        if (end) end()
        else connection.stream.destroy()
        return new Promise(() => {})
      }
      const methods = { ReadAlias: { in: { name: 's' }, out: { path: 'o' }, handler } }
      const { connection } = (
        await own.serve('org.freedesktop.secrets', { [path]: { name: 'org.freedesktop.Secret.Service', methods } })
      ).connection
    },
    /** A new run of the app on the same data. */
    run: ({ env = {}, ...more }: Partial<Parameters<typeof createSecrets>[0]> = {}) =>
      createSecrets({
        ...{ bus: own.connect(), folder, app: 'com.example.app', env, log: (line) => own.log.push(line) },
        ...more,
      }),
    lockKeyring: () => bus.call(service, 'Lock', 'ao', [[login]]),
    /** The person makes a second keyring, and has new secrets kept there. */
    async makeDefaultKeyring() {
      const { Variant } = (await import('dbus-native')).default
      const label = [['org.freedesktop.Secret.Collection.Label', new Variant('s', 'New')]]
      const made = await withPassword('CreateWithMasterPassword', 'a{sv}', label)
      await bus.call(service, 'SetAlias', 'so', ['default', made])
    },
    unlockKeyring: () => withPassword('UnlockWithMasterPassword', 'o', login),
    forgetKeyring: () => rmSync(join(home, 'keyrings'), { recursive: true, force: true }),
    async startKeyring({ locked = false } = {}) {
      const env = {
        PATH: process.env.PATH,
        HOME: home,
        XDG_DATA_HOME: home,
        XDG_RUNTIME_DIR: home,
        DBUS_SESSION_BUS_ADDRESS: own.address,
      }
      const flags = ['--foreground', '--components=secrets', `--control-directory=${home}/control`]
      if (!locked) flags.push('--unlock')
      const keyring = spawn('gnome-keyring-daemon', flags, { env, stdio: ['pipe', 'ignore', 'ignore'] })
      t.after(() => keyring.kill())
      keyring.stdin.end('password')
      while (!(await bus.taken('org.freedesktop.secrets'))) await new Promise((next) => setTimeout(next, 5))
      return async () => {
        keyring.kill()
        while (await bus.taken('org.freedesktop.secrets')) await new Promise((next) => setTimeout(next, 5))
      }
    },
  }
}

test('the key lives in the keyring, and no other key takes its place while the keyring is away', async (t) => {
  const { run, startKeyring, forgetKeyring, folder } = await world(t)
  let stopKeyring = await startKeyring()
  const first = run()
  const [early, same] = await Promise.all([first.encrypt('early ✓'), first.encrypt('early ✓')])
  assert.notDeepEqual(early, same)
  assert.equal(await first.backend(), 'secret_service')
  assert.equal(await first.decrypt(same), 'early ✓')

  await stopKeyring()
  assert.equal(await first.decrypt(early), 'early ✓', 'the key is kept in memory')
  const late = run()
  assert.equal(await late.available(), false)
  await assert.rejects(late.encrypt('x'))
  await assert.rejects(late.decrypt(early))
  assert.throws(() => statSync(join(folder, 'data-key')))

  const without = run()
  assert.deepEqual([await without.available(), await without.backend()], [true, 'basic_text'], 'it is switched off')
  const meanwhile = await without.encrypt('meanwhile')
  await assert.rejects(without.decrypt(early), /no keyring any more/)

  stopKeyring = await startKeyring()
  assert.equal(await late.decrypt(early), 'early ✓', 'the keyring came late')
  for (const [text, bytes] of Object.entries({ 'early ✓': early, meanwhile }))
    assert.equal(await without.decrypt(bytes), text, 'it came back')

  await stopKeyring()
  forgetKeyring()
  stopKeyring = await startKeyring()
  const afterReset = run()
  assert.deepEqual([await afterReset.available(), await afterReset.available()], [false, false])
  const next = run()
  await assert.rejects(next.decrypt(early), /another key/)
  assert.equal(await next.decrypt(await next.encrypt('new')), 'new')

  await stopKeyring()
  forgetKeyring()
  let now = 0
  const saving = run({ now: () => now })
  await assert.rejects(saving.encrypt('x'))
  now = 61_000
  await startKeyring()
  await assert.rejects(saving.encrypt('x'), 'it has only just come, and may not have all yet')
  now = 122_000
  assert.equal(await saving.available(), true)
  await assert.rejects(saving.decrypt(early), /no longer has the key/)
  assert.equal(await saving.decrypt(await saving.encrypt('later on')), 'later on')
})

test('a keyring that is locked at the very first save refuses it in words, and no key lies in a file', async (t) => {
  const { run, startKeyring, folder } = await world(t)
  await (await startKeyring())()
  const stop = await startKeyring({ locked: true })
  const secrets = run()
  const refusal = { name: 'KeyringLocked', message: /^Your keyring is locked/ }
  for (const save of [secrets.encryptInPassing, secrets.encrypt, secrets.encrypt])
    await assert.rejects(save('x'), refusal)
  assert.equal(await secrets.available(), true, 'the next save asks again')
  assert.equal(existsSync(join(folder, 'data-key')), false)

  await stop()
  await startKeyring()
  assert.equal(await secrets.decrypt(await secrets.encrypt('x')), 'x')
  assert.equal(await secrets.backend(), 'secret_service')
})

test('whoever forgot the password of an old keyring saves in their new one, and what is in the old one only waits', async (t) => {
  const { run, startKeyring, makeDefaultKeyring, lockKeyring, unlockKeyring } = await world(t)
  await startKeyring()
  const early = await run().encrypt('early')
  await makeDefaultKeyring()
  await lockKeyring()
  const secrets = run()
  await assert.rejects(secrets.decrypt(early), { name: 'KeyringLocked' })
  await assert.rejects(secrets.encrypt('x', { mayAsk: false }), { name: 'KeyringLocked' })
  const late = await secrets.encrypt('late')

  const next = run()
  assert.equal(await next.decrypt(late), 'late')
  await assert.rejects(next.decrypt(early), { name: 'KeyringLocked' })
  await unlockKeyring()
  assert.equal(await next.decrypt(early), 'early')
  const both = await run().encrypt('both')
  await lockKeyring()
  assert.equal(await run().decrypt(both), 'both', 'it lies where the person can open it')
})

test('a keyring or a bus that ends during the very first save lets no key lie in a file', async (t) => {
  const { run, startBrief, stopBus, folder } = await world(t)
  const secrets = run()
  for (const ends of [undefined, stopBus]) {
    await startBrief(ends)
    await assert.rejects(secrets.encrypt('x'), /^Error: Your keyring has just gone/)
  }
  await assert.rejects(secrets.encrypt('x'), /^Error: Your keyring has just gone/)
  assert.equal(existsSync(join(folder, 'data-key')), false)
})

test('whoever waits for the keyring hears when it comes, and when it opens or closes', async (t) => {
  const { run, startKeyring, lockKeyring } = await world(t)
  const secrets = run()
  for (const change of [startKeyring, lockKeyring]) {
    const heard = Promise.withResolvers<void>()
    const off = secrets.onChange(heard.resolve)
    // What it listens for has reached the bus by then.
    await secrets.available()
    await change()
    await heard.promise
    off()
  }
})

test('without a keyring the key lies in a private file, which opens old texts when a keyring comes', async (t) => {
  const { run, startKeyring, folder } = await world(t)
  const bare = run()
  const [old] = await Promise.all([bare.encrypt('old'), bare.encrypt('other')])
  assert.equal(await bare.backend(), 'basic_text')
  assert.equal(statSync(join(folder, 'data-key')).mode & 0o777, 0o600)
  assert.equal(await run().decrypt(old), 'old')

  await startKeyring()
  const withKeyring = run()
  assert.equal(await withKeyring.backend(), 'secret_service')
  assert.equal(await withKeyring.decrypt(old), 'old')
  await assert.rejects(bare.decrypt(await withKeyring.encrypt('new')), /another key/)
})

test('changed and foreign bytes fail, and so do old ones once the key is damaged, but new ones don’t', async (t) => {
  const { run, folder } = await world(t)
  const secrets = run()
  const bytes = await secrets.encrypt('text')
  for (const at of [0, 1, 13, bytes.length - 1]) {
    const changed = bytes.map((byte, index) => (index === at ? byte ^ 1 : byte))
    await assert.rejects(secrets.decrypt(changed), `byte ${at}`)
  }
  await assert.rejects(secrets.decrypt(bytes.subarray(0, 20)))
  await assert.rejects(secrets.decrypt(new Uint8Array()))
  assert.equal(await run({ env: { KIV_TEST_SECRETS: 'unavailable' } }).available(), false)

  writeFileSync(join(folder, 'data-key'), '')
  const after = run()
  await assert.rejects(after.decrypt(bytes), { name: 'OtherKey' })
  assert.equal(await run().decrypt(await after.encrypt('new')), 'new')
})
