import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  appLink,
  appLinkFromCommandLine,
  createAppLaunches,
  launcherLink,
  parseAppLink,
  validAppId,
} from './app-links.ts'
import {
  chatLinkFrom,
  chatLinkFromCommandLine,
  packageUrlFromCommandLine,
  packageUrlFromDeepLink,
} from './chat-links.ts'
import { CLOUD_LINK, ORGANIZATION_LINK, takeLink } from './fixed-links.ts'
import { createWaitingLink } from './waiting-link.ts'

const id = 'la_AbCdEfGhIjKlMnOp'

test('only exact links to saved apps are app links', () => {
  assert.deepEqual(parseAppLink(appLink(id)), { id, window: false })
  assert.deepEqual(parseAppLink(launcherLink(id)), { id, window: true })
  assert.deepEqual(parseAppLink(` Marlzelk://APP/${id}/ `), { id, window: false })
  const odd = [
    'marlzelk://app/notes',
    `marlzelk://app/${id}x`,
    `marlzelk://app/../${id}`,
    `${appLink(id)}?window=0`,
    `${launcherLink(id)}&x=2`,
    `${appLink(id)}#window=1`,
    `https://x.example/app/${id}`,
    appLink(id).padEnd(300),
    7,
    null,
  ]
  for (const value of odd) assert.equal(parseAppLink(value), null, String(value))
  for (const value of ['', "la_'; rm -rf / #..", 'LA_0000000000000000', null]) assert.ok(!validAppId(value))
  assert.throws(() => appLink('../x'), /invalid app id/)
  assert.deepEqual(appLinkFromCommandLine(['app', '--flag', launcherLink(id)]), { id, window: true })
})

test('launches wait for their opener, each once, the last click last, at most twenty', () => {
  const later: (() => void)[] = []
  const launches = createAppLaunches({ later: (run) => later.push(run) })
  assert.deepEqual([launcherLink(id), appLink(id), launcherLink(id)].map(launches.fromUrl), [true, false, true])
  const opened: string[] = []
  let open = false
  launches.attach((app) => open && opened.push(app) > 0)
  later.shift()?.()
  assert.deepEqual([launches.pending(), later.length], [[id], 1])
  open = true
  later.shift()?.()
  assert.deepEqual([opened, launches.pending(), later.length], [[id], [], 0])
  open = false
  const other = id.replace('A', 'Z')
  for (const app of [other, id, other]) launches.fromUrl(launcherLink(app))
  open = true
  later.shift()?.()
  assert.deepEqual(opened.slice(1), [id, other], 'whoever goes from one to the other and back means the last one')
  open = false
  const many = Array.from({ length: 21 }, (_, n) => launcherLink(`la_${String(n).padStart(16, '0')}`))
  assert.ok(launches.fromArgs(['app', ...many]))
  assert.equal(launches.pending().length, 20)
})

test('chat links pass on as written, launchers’ and other links never', () => {
  const kept = [
    'marlzelk://thread/t1?bot=b1',
    'Marlzelk://Bot/abc',
    appLink(id).toUpperCase().replace(id.toUpperCase(), id),
  ]
  for (const link of kept) assert.equal(chatLinkFrom(` ${link}\n`), link)
  const others = [
    'marlzelk://cloud',
    'marlzelk://bots/abc',
    'https://x.example/marlzelk://bot/abc',
    launcherLink(id),
    null,
  ]
  for (const link of [...others, `marlzelk://bot/${'x'.repeat(1024)}`]) assert.equal(chatLinkFrom(link), null)
  assert.equal(chatLinkFromCommandLine(['app', '--flag', 'marlzelk://bot/abc']), 'marlzelk://bot/abc')
})

test('packages come only from the allowed hosts, by plain https', () => {
  const hosts = ['code.example']
  const link = (url: string) => `marlzelk://install?url=${encodeURIComponent(url)}`
  const good = 'https://code.example/a/b.md?x#y'
  assert.equal(packageUrlFromCommandLine(['app', '-x', link(good.replace('code', 'CODE'))], hosts), good)
  for (const url of [
    'https://other.example/b.md',
    'http://code.example/b.md',
    'https://me@code.example/b.md',
    'https://code.example:8443/b.md',
    'https://code.example/b.sh',
    'https://code.example/',
    '',
  ])
    assert.equal(packageUrlFromDeepLink(link(url), hosts), null, url)
  assert.equal(packageUrlFromDeepLink(`marlzelk://settings?url=${good}`, hosts), null)
})

test('a link that was taken is gone from the arguments, others stay', () => {
  const argv = ['app', 'marlzelk://organization?x', 'marlzelk://organization', '--flag', 'marlzelk://organization']
  assert.ok(takeLink(argv, ORGANIZATION_LINK))
  assert.deepEqual(argv, ['app', 'marlzelk://organization?x', '--flag'])
  assert.ok(!takeLink(argv, ORGANIZATION_LINK))
})

test('a fixed link waits until the app can open what it leads to, opens once, and is the only one of its kind', async () => {
  const did: string[] = []
  let works = true
  const entry = (waiting: boolean) =>
    createWaitingLink({
      link: CLOUD_LINK,
      waiting,
      reveal: () => void did.push('forward'),
      async open() {
        did.push('open')
        if (!works) throw new Error('no server')
        return true
      },
    })
  assert.deepEqual([await entry(false).ready(), did.splice(0)], [false, []])
  const launched = entry(true)
  assert.ok(launched.take([CLOUD_LINK]))
  assert.deepEqual([await launched.ready(), await launched.ready()], [true, false])
  assert.deepEqual(did.splice(0), ['forward', 'open'])

  const start = ['app', CLOUD_LINK, '--flag', CLOUD_LINK]
  assert.ok(launched.take(start))
  assert.deepEqual(
    [start, did.splice(0)],
    [
      ['app', '--flag'],
      ['forward', 'open'],
    ],
  )
  for (const other of [`${CLOUD_LINK}/`, `${CLOUD_LINK}?x=1`, `${CLOUD_LINK}#`, 'Marlzelk://cloud', ` ${CLOUD_LINK}`]) {
    assert.ok(!launched.take([other]), other)
  }
  works = false
  assert.equal(await entry(true).ready(), false)
})
