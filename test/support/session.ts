import { spawn } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { startOwnBus } from '../../platform/linux/bus/own-bus.ts'
import { until } from './app.ts'

/** A person's session on this computer: a message bus with an open keyring, and a browser that only notes where it is led. */
export async function startSession(t: TestContext, folder: string) {
  const { address, connect, serve } = await startOwnBus(t)
  const env = { DBUS_SESSION_BUS_ADDRESS: address }
  const bus = connect()
  const keyringThere = () => bus.taken('org.freedesktop.secrets')
  /** Answers how it ends. */
  async function openKeyring() {
    const flags = ['--foreground', '--unlock', '--components=secrets', `--control-directory=${folder}/control`]
    const keyring = spawn('gnome-keyring-daemon', flags, {
      env: { ...process.env, ...env, HOME: folder, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder },
      stdio: ['pipe', 'ignore', 'ignore'],
    })
    t.after(() => keyring.kill())
    keyring.stdin.end('password')
    await until('the keyring', keyringThere)
    return async () => {
      keyring.kill()
      await until('the keyring to end', async () => !(await keyringThere()))
    }
  }
  const closeKeyring = await openKeyring()

  const tools = join(folder, 'tools')
  const opened = join(folder, 'opened')
  mkdirSync(tools)
  const browse = `fetch(process.argv[1], { redirect: 'manual' })
    .then(({ headers }) => headers.get('location'), () => null)
    .then((to) => fs.appendFileSync('${opened}', (to ?? process.argv[1]) + '\\n'))`
  writeFileSync(join(tools, 'xdg-open'), `#!/bin/sh\nexec '${process.execPath}' -e "${browse}" "$1"\n`)
  chmodSync(join(tools, 'xdg-open'), 0o755)

  return {
    connect,
    openKeyring,
    closeKeyring,
    env: { ...env, PATH: `${tools}:${process.env.PATH}` },
    /** Shows notes from now on, as a desktop does. */
    async showNotes() {
      const shown: {
        readonly title: string
        readonly body: string
        readonly hints: Readonly<Record<string, unknown>>
      }[] = []
      const path = '/org/freedesktop/Notifications'
      const fields = { app: 's', old: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', limit: 'i' }
      const { emit } = await serve('org.freedesktop.Notifications', {
        [path]: {
          name: 'org.freedesktop.Notifications',
          methods: {
            GetCapabilities: { out: { all: 'as' }, handler: () => ['actions'] },
            Notify: { in: fields, out: { id: 'u' }, handler: (note) => shown.push(note as (typeof shown)[0]) },
            CloseNotification: { in: { id: 'u' }, handler: () => {} },
          },
          signals: { ActionInvoked: { args: { id: 'u', action: 's' } } },
        },
      })
      /** The note with this title or text, once it is there. */
      const note = (words: string) =>
        until(`the note "${words}"`, () => shown.find(({ title, body }) => title === words || body === words))
      return {
        note,
        async click(words: string) {
          emit(path, 'ActionInvoked', shown.indexOf(await note(words)) + 1, 'default')
        },
      }
    },
    /** Shows the tray from now on, as a panel does. */
    async showTray() {
      const icons: string[] = []
      const [service, path] = ['org.kde.StatusNotifierWatcher', '/StatusNotifierWatcher']
      await serve(service, {
        [path]: {
          name: service,
          methods: { RegisterStatusNotifierItem: { in: { name: 's' }, handler: ({ name }) => void icons.push(name) } },
          properties: { IsStatusNotifierHostRegistered: { type: 'b', access: 'read', get: () => true } },
        },
      })
      const menu = () => ({
        service: icons.at(-1) ?? 'org.kde.StatusNotifierItem',
        path: '/StatusNotifierItem/menu',
        face: 'com.canonical.dbusmenu',
      })
      type Row = [number, { label?: string; 'toggle-state'?: number }, Row[]]
      async function rows(): Promise<Row[]> {
        // An app that has just ended, or hasn't come yet, shows none.
        const [, layout] = await bus.call(menu(), 'GetLayout', 'iias', [0, -1, []]).catch(() => [])
        return (layout as Row | undefined)?.[2] ?? []
      }
      const labelOf = ([, { label = '-', 'toggle-state': ticked }]: Row) => (ticked ? `✓ ${label}` : label)
      return {
        /** What its menu reads; a tick stands before what is on. */
        menu: async () => (await rows()).map(labelOf),
        async choose(label: string) {
          const [id] = await until(`"${label}" in the tray`, async () =>
            (await rows()).find((row) => row[1].label === label),
          )
          await bus.call(menu(), 'Event', 'isvu', [id, 'clicked', ['s', ''], 0])
        },
      }
    },
    /** The addresses that the browser was given. */
    pages: () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : []),
  }
}
