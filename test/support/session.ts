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
      const shown: string[] = []
      const path = '/org/freedesktop/Notifications'
      const fields = { app: 's', old: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', limit: 'i' }
      const { emit } = await serve('org.freedesktop.Notifications', {
        [path]: {
          name: 'org.freedesktop.Notifications',
          methods: {
            GetCapabilities: { out: { all: 'as' }, handler: () => ['actions'] },
            Notify: { in: fields, out: { id: 'u' }, handler: ({ title }) => shown.push(String(title)) },
            CloseNotification: { in: { id: 'u' }, handler: () => {} },
          },
          signals: { ActionInvoked: { args: { id: 'u', action: 's' } } },
        },
      })
      return {
        /** Clicks the note with this title, once it is there. */
        async click(title: string) {
          await until(`the note "${title}"`, () => shown.includes(title))
          emit(path, 'ActionInvoked', shown.indexOf(title) + 1, 'default')
        },
      }
    },
    /** The addresses that the browser was given. */
    pages: () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : []),
  }
}
