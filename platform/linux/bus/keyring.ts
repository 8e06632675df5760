import { createCipheriv, createDecipheriv, getDiffieHellman, hkdfSync, randomBytes } from 'node:crypto'
import type { Variant } from 'dbus-native'
import * as v from 'valibot'
import type { Off } from '../../events.ts'
import { type Bus, daemon, type Peer } from './bus.ts'

const service: Peer = {
  service: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  face: 'org.freedesktop.Secret.Service',
}
const collectionFace = 'org.freedesktop.Secret.Collection'
const algorithm = 'dh-ietf1024-sha256-aes128-cbc-pkcs7'
const personLimit = 120_000

const paths = v.array(v.string())
const secret = v.looseTuple([v.string(), v.instance(Buffer), v.instance(Buffer), v.string()])

/** Only the person can unlock the keyring, and they weren't asked, said no or never answered. */
export class KeyringLocked extends Error {
  override readonly name = 'KeyringLocked'
  constructor() {
    super('Your keyring is locked. Unlock it, then try again.')
  }
}

/** What the desktop's keyring keeps for the app under these attributes. Secrets cross the bus encrypted. */
export function createKeyring({
  bus,
  label,
  attributes,
  onKde = false,
}: {
  bus: Bus
  label: string
  attributes: Readonly<Record<string, string>>
  /** The desktop is KDE. */
  onKde?: boolean
}) {
  const about = Object.entries(attributes)

  return { exists: () => bus.taken(service.service), find, add, onChange }

  /** Told when it came, opened or closed. Which signal tells of that differs from keyring to keyring. */
  function onChange(run: () => void): Off {
    const properties = { ...service, path: '', face: 'org.freedesktop.DBus.Properties' }
    const offs = [
      bus.hear(service, 'CollectionCreated', run),
      bus.hear(service, 'CollectionChanged', run),
      bus.hear(properties, 'PropertiesChanged', ([face]) => {
        if (face === collectionFace) run()
      }),
      bus.hear(daemon, 'NameOwnerChanged', ([name, , owner]) => {
        if (name === service.service && owner) run()
      }),
    ]
    return () => {
      for (const off of offs) off()
    }
  }

  /**
   * Every secret kept there that is open, those of the default keyring first. Fails when that one doesn't answer or stays
   * locked. Others may: whoever made a new one can have forgotten the password of the old one.
   */
  async function find(mayAsk: boolean): Promise<{ readonly open: Buffer[]; readonly hasLocked: boolean }> {
    if (onKde) await startKdes().catch(() => {})
    // Some services find nothing in a locked collection, so it is unlocked before anybody concludes that it is empty.
    const collection = await defaultCollection()
    // Each call to unlock it prepares a question, which the service keeps for good.
    if (!mayAsk && (await isLocked(collection))) throw new KeyringLocked()
    if (collection !== '/') await unlock([collection], mayAsk)
    let [items, locked] = await search()
    if (!items.length && locked.length && mayAsk) {
      await unlock(locked, mayAsk).catch((error) => {
        if (!(error instanceof KeyringLocked)) throw error
      })
      ;[items, locked] = await search()
    }
    const hasLocked = locked.length > 0
    if (!items.length) return { open: [], hasLocked }
    return inSession(async (session, key) => {
      const [found] = await bus.call(service, 'GetSecrets', 'aoo', [items, session])
      const secrets = Object.entries(v.parse(v.record(v.string(), secret), found))
      const isElsewhere = ([path]: [string, unknown]) => Number(!path.startsWith(`${collection}/`))
      const open = secrets
        .sort((one, other) => isElsewhere(one) - isElsewhere(other))
        .map(([, [, iv, sealed]]) => {
          const decipher = createDecipheriv('aes-128-cbc', key, iv)
          return Buffer.concat([decipher.update(sealed), decipher.final()])
        })
      return { open, hasLocked }
    })
  }

  async function search() {
    return v.parse(v.tuple([paths, paths]), await bus.call(service, 'SearchItems', 'a{ss}', [about]))
  }

  /**
   * KDE's keyring answers to the common name only while it runs, and the bus starts it by its own name alone: without this,
   * there seems to be none until another program has asked it for something. Switched off, it ends without an answer.
   */
  async function startKdes() {
    if (await bus.taken(service.service)) return
    const [names] = v.parse(v.tuple([paths]), await bus.call(daemon, 'ListActivatableNames'))
    const own = names.includes(service.service) ? undefined : names.find((name) => /^org\.kde\.kwalletd\d+$/.test(name))
    if (!own) return
    const path = `/modules/${own.slice('org.kde.'.length)}`
    await bus.call({ service: own, path, face: 'org.kde.KWallet' }, 'isEnabled')
  }

  /** Keeps one more secret beside those already there. */
  async function add(value: Buffer, mayAsk: boolean) {
    const { Variant } = (await import('dbus-native')).default
    let collection = await defaultCollection()
    if (collection === '/') {
      const properties = [['org.freedesktop.Secret.Collection.Label', new Variant('s', 'Default')]]
      const [made, prompt] = await bus.call(service, 'CreateCollection', 'a{sv}s', [properties, 'default'])
      collection = made === '/' ? String(await ask(prompt, mayAsk)) : String(made)
    }
    await inSession(async (session, key) => {
      const iv = randomBytes(16)
      const cipher = createCipheriv('aes-128-cbc', key, iv)
      const sealed = Buffer.concat([cipher.update(value), cipher.final()])
      const properties = [
        ['org.freedesktop.Secret.Item.Label', new Variant('s', label)],
        ['org.freedesktop.Secret.Item.Attributes', new Variant('a{ss}', about)],
      ]
      const inside = { ...service, path: collection, face: collectionFace }
      const values = [properties, [session, iv, sealed, 'application/octet-stream'], false]
      const [item, prompt] = await bus.call(inside, 'CreateItem', 'a{sv}(oayays)b', values)
      if (item === '/') await ask(prompt, mayAsk)
    })
  }

  async function defaultCollection() {
    const [collection] = await bus.call(service, 'ReadAlias', 's', ['default'])
    return v.parse(v.string(), collection)
  }

  async function isLocked(collection: string) {
    if (collection === '/') return false
    const inside = { ...service, path: collection, face: collectionFace }
    return (await bus.property(inside, 'Locked').catch(() => false)) === true
  }

  async function unlock(objects: string[], mayAsk: boolean) {
    const [open, prompt] = await bus.call(service, 'Unlock', 'ao', [objects])
    if (prompt !== '/') await ask(prompt, mayAsk)
    else if (v.parse(paths, open).length < objects.length) throw new KeyringLocked()
  }

  /** Lets the keyring ask the person. */
  async function ask(prompt: unknown, mayAsk: boolean) {
    const question = { ...service, path: v.parse(v.string(), prompt), face: 'org.freedesktop.Secret.Prompt' }
    if (!mayAsk) throw new KeyringLocked()
    const answer = Promise.withResolvers<unknown[]>()
    const off = bus.hear(question, 'Completed', answer.resolve)
    const limit = setTimeout(() => answer.resolve([true]), personLimit).unref()
    try {
      await bus.call(question, 'Prompt', 's', [''])
      const [dismissed, result] = await answer.promise
      if (dismissed) throw new KeyringLocked()
      return result
    } finally {
      off()
      clearTimeout(limit)
    }
  }

  /** Agrees on a key with the service for the secrets of one exchange. */
  async function inSession<T>(run: (session: string, key: Buffer) => Promise<T>): Promise<T> {
    const { Variant } = (await import('dbus-native')).default
    const own = getDiffieHellman('modp2')
    const offer: Variant = new Variant('ay', own.generateKeys())
    const opened = await bus.call(service, 'OpenSession', 'sv', [algorithm, offer])
    const [theirs, session] = v.parse(v.tuple([v.instance(Buffer), v.string()]), opened)
    const shared = own.computeSecret(theirs)
    const padded = Buffer.concat([Buffer.alloc(128 - shared.length), shared])
    try {
      return await run(session, Buffer.from(hkdfSync('sha256', padded, '', '', 16)))
    } finally {
      bus.call({ ...service, path: session, face: 'org.freedesktop.Secret.Session' }, 'Close').catch(() => {})
    }
  }
}
