import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from '../../../platform/pages.ts'
import { appPermissionHandlers, type PermissionContext } from './app-permissions.ts'

const mainPage = {} as Page
const otherPage = {} as Page
const local = 'http://127.0.0.1:8799/chat?x#y'
const cloud = 'https://me.cloud.example/'
const saved = 'https://saved.example/'

function permissions(context: Partial<PermissionContext> = {}) {
  return appPermissionHandlers({
    rendererOrigin: () => 'http://127.0.0.1:8799',
    mainContents: () => mainPage,
    cloudHomeOrigin: () => cloud,
    activeRemoteOrigin: () => saved,
    ...context,
  })
}
const media = (...mediaTypes: string[]) => ({ name: 'media', mediaTypes })
const asked = (url: string, what: string | ReturnType<typeof media>, more = {}) => ({
  page: mainPage,
  url,
  isMainFrame: true,
  ...(typeof what === 'string' ? { name: what } : what),
  ...more,
})

test('each kind of page has its few permissions, and nobody any other', () => {
  const rows: [string | ReturnType<typeof media>, local: boolean, cloud: boolean, saved: boolean, home: boolean][] = [
    [media('audio'), true, true, false, false],
    [media('audio', 'audio'), true, true, false, false],
    [media(), true, false, false, false],
    [media('audio', 'video'), false, false, false, false],
    ['clipboard-sanitized-write', true, true, true, false],
    ['clipboard-read', true, false, false, false],
    ['notifications', true, false, true, true],
    ['fullscreen', true, false, true, true],
  ]
  const names = [
    'camera',
    'geolocation',
    'display-capture',
    'usb',
    'openExternal',
    'pointerLock',
    'storage-access',
    '',
    'media',
  ]
  for (const name of names) rows.push([name, false, false, false, false])
  const home = 'https://team.example/'
  const { check } = permissions({ homeOrigin: () => home })
  for (const [what, ...expected] of rows)
    assert.deepEqual(
      [local, cloud, saved, home].map((url) => check(asked(url, what))),
      expected,
      JSON.stringify(what),
    )
})

test('a trusted place is trusted in the main window’s own frame alone, and at its exact origin', () => {
  const { check } = permissions()
  for (const url of [cloud, saved]) {
    const write = (more: object) => check(asked(url, 'clipboard-sanitized-write', more))
    assert.deepEqual(
      [write({}), write({ isMainFrame: false }), write({ page: otherPage }), write({ page: undefined })],
      [true, false, false, false],
    )
  }
  assert.ok(
    check(asked(local, media('audio'), { page: otherPage, isMainFrame: false })),
    'this computer’s page anywhere',
  )
  for (const url of [
    'http://me.cloud.example/',
    'https://me.cloud.example:8443/',
    'https://me.cloud.example.evil.example/',
    'http://localhost:8799/',
    'about:blank',
    'data:,x',
    '',
  ])
    assert.ok(!check(asked(url, 'clipboard-sanitized-write')), url)
  const opaque = permissions({ rendererOrigin: () => 'about:blank', cloudHomeOrigin: () => 'data:,x' })
  assert.ok(!opaque.check(asked('data:,y', 'notifications')))
})

test('My Cloud’s microphone waits for the sign-in; a camera doesn’t', async () => {
  let origin: string | undefined
  const restore = Promise.withResolvers<void>()
  const { ask, pageMicrophone } = permissions({
    cloudHomeOrigin: () => origin,
    cloudHomeRestoring: () => restore.promise,
    activeRemoteOrigin: () => undefined,
  })
  const microphone = ask(asked(cloud, media('audio')))
  assert.equal(await ask(asked(cloud, media('video'))), false)
  origin = cloud
  restore.reject(new Error('unreachable'))
  assert.equal(await microphone, true)
  const frame = { url: () => cloud, main: true }
  assert.equal(pageMicrophone({ page: mainPage, frame } as never), 'allowed')
  assert.equal(pageMicrophone({ page: mainPage, frame: undefined }), 'refused')
  assert.equal(pageMicrophone(), 'refused')
})

test('the person is asked for the saved place on screen, and an answer for a place they left counts for nothing', async () => {
  const questions: unknown[] = []
  let active = saved
  let allowed = false
  let inDoubt = false
  let answer = async () => {
    allowed = true
    inDoubt = false
  }
  const { ask, check } = permissions({
    activeRemoteOrigin: () => active,
    activeRemoteMicrophone: () => allowed,
    activeRemoteInDoubt: () => inDoubt,
    askRemoteMicrophone(origin) {
      questions.push(origin)
      return answer()
    },
  })
  assert.equal(check(asked(saved, media('audio'))), false)
  for (const never of [media('video'), media(), 'camera']) assert.equal(await ask(asked(saved, never)), false)
  assert.deepEqual(questions, [])
  assert.equal(await ask(asked(saved, media('audio'))), true)
  assert.equal(await ask(asked(saved, media('audio'))), true)
  assert.deepEqual(questions, [saved])
  inDoubt = true
  assert.equal(check(asked(saved, media('audio'))), false)
  assert.equal(await ask(asked(saved, media('audio'))), true)
  assert.deepEqual(questions, [saved, saved])
  allowed = false
  answer = async () => {
    active = 'https://next.example/'
    allowed = true
  }
  assert.equal(await ask(asked(saved, media('audio'))), false)
})
