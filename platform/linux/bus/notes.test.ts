import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NoteFailure } from '../../desk.ts'
import { createPictures } from '../pictures/pictures.ts'
import { createNotes } from './notes.ts'
import { startOwnBus, until } from './own-bus.ts'

const NO_ENGINE = { encodeJpeg: async () => new Uint8Array(), drawSmall: async () => new Uint8Array() }

test('a note is shown as the text it is, clicked and closed; without a server there is none', async (t) => {
  const own = await startOwnBus(t)
  const bus = own.connect()
  const events: string[] = []
  const notes = createNotes({
    bus,
    app: 'App',
    entry: 'com.example.app',
    icon: '/icon.png',
    mayComeForward: (token) => void events.push(token),
  })
  assert.equal(await notes.showsNotes(), false)
  assert.equal(await notes.note({ title: 'a', body: 'b' }), undefined)
  assert.equal(own.log.length, 1, 'said once')

  const path = '/org/freedesktop/Notifications'
  const shown: Record<string, unknown>[] = []
  const closed: number[] = []
  const server = await own.serve('org.freedesktop.Notifications', {
    [path]: {
      name: 'org.freedesktop.Notifications',
      methods: {
        GetCapabilities: { out: { all: 'as' }, handler: () => ['body-markup', 'actions'] },
        Notify: {
          in: { app: 's', old: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', limit: 'i' },
          out: { id: 'u' },
          handler: (note) => {
            if (note.title === 'bad') throw new Error('no room')
            if (note.title === 'last') return server.stop().then(() => new Promise<never>(() => {}))
            return shown.push(note)
          },
        },
        CloseNotification: { in: { id: 'u' }, handler: ({ id }) => void closed.push(id) },
      },
      signals: {
        ActionInvoked: { args: { id: 'u', action: 's' } },
        ActivationToken: { args: { id: 'u', token: 's' } },
        NotificationClosed: { args: { id: 'u', reason: 'u' } },
        Other: {},
      },
    },
  })

  const picture = createPictures(NO_ENGINE).fromPixels(new Uint8Array(512 * 4 * 4), { width: 512, height: 4 })
  assert.equal(await notes.showsNotes(), true)
  const note = await notes.note({ title: '<Title>', body: 'a < b & c', silent: true, picture })
  assert.ok(note)
  for (const name of ['shown', 'click', 'closed', 'failed'] as const) note.on(name, () => events.push(name))
  await until(() => events.length === 1)
  const hints = shown[0]?.hints as Record<string, unknown[]>
  assert.deepEqual(
    [shown[0]?.title, shown[0]?.body, shown[0]?.icon],
    ['<\u2060Title>', 'a &lt; b &amp; c', 'file:///icon.png'],
  )
  assert.deepEqual([hints['suppress-sound'], hints.urgency], [true, 1])
  assert.deepEqual(hints['image-data']?.slice(0, 3), [256, 2, 1024])

  // The app may come forward before it hears what for.
  for (const id of [7, 1]) {
    server.emit(path, 'ActivationToken', id, `token ${id}`)
    server.emit(path, 'ActionInvoked', id, 'default')
  }
  await until(() => events.length === 3)
  note.close()
  await until(() => closed.length === 1)
  server.emit(path, 'NotificationClosed', 1, 3)
  await until(() => events.length === 4)
  assert.deepEqual(events, ['shown', 'token 1', 'click', 'closed'])

  const failure = async (title: string) => {
    const failing = await notes.note({ title, body: '' })
    return new Promise<NoteFailure>((settle) => failing?.on('failed', settle))
  }
  const bad = await failure('bad')
  assert.match(bad.reason, /no room/)
  assert.equal(bad.refused, true)

  const endless = await notes.note({ title: 'long', body: 'x'.repeat(40_000_000) })
  const outcome = await new Promise((settle) => {
    for (const event of ['shown', 'failed'] as const) endless?.on(event, () => settle(event))
  })
  assert.equal(outcome, 'shown')

  // With a rule for each, the bus would let the app hear nothing else.
  for (let more = 0; more < 50; more += 1) await notes.note({ title: 'again', body: '' })
  const service = 'org.freedesktop.Notifications'
  const heard = new Promise((settle) => bus.hear({ service, path, face: service }, 'Other', settle))
  await bus.taken(service)
  server.emit(path, 'Other')
  await heard

  assert.equal((await failure('last')).refused, false, 'a service that is gone has refused nothing')
})
