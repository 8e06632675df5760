import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, utimesSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { nextTurn, until } from '../../../platform/memory/turns.ts'
import { createNativeText } from '../../ground/words/native-text.ts'
import { createMediaDownloads } from './media-downloads.ts'
import { mediaCopyName, openableEnding, savedName } from './media-files.ts'

const SITE = 'http://127.0.0.1:8799'

async function start() {
  const { shell, seen, person, web, inside, openPage } = createMemoryShell()
  const { desk, life } = shell
  const openFolder = join(life.folder('temp'), 'open-media')
  const time = { now: Date.now() }
  const lines: string[] = []
  const claimed: boolean[] = []
  const downloads = createMediaDownloads({
    desk,
    openFolder,
    saveFolder: () => life.folder('downloads'),
    t: createNativeText({ saved: 'en' }).t,
    now: () => time.now,
    log: (line) => lines.push(line),
  })
  shell.profiles.get().onDownload((download) => claimed.push(downloads.claim(download)))
  const page = await openPage(`${SITE}/`)
  return {
    ...{ shell, seen, person, openFolder, time, lines, claimed, page, downloads },
    download: inside(page).download,
    serve: (path: string, type: string, name: string) =>
      web.reply(
        SITE + path,
        () => new Response('bytes', { headers: { 'content-type': type, 'content-disposition': `filename="${name}"` } }),
      ),
    redirect: (from: string, to: string) => web.redirect(SITE + from, to),
  }
}

test('what the menu saves is proposed to the person, once, by the address it was asked for', async () => {
  const { shell, person, time, claimed, page, downloads, download, serve, redirect } = await start()
  serve('/kept', 'video/mp4; codecs=x', 'file'.repeat(70))
  redirect('/file', '/kept')
  await download(`${SITE}/file`)
  assert.equal(downloads.start(page, `${SITE}/file#t=5`, 'save'), true)
  const { startIn, ...pick } = await person.pick()
  assert.deepEqual([startIn, 'name' in pick && pick.name], [shell.life.folder('downloads'), `${'file'.repeat(25)}.mp4`])
  await download(`${SITE}/file`)
  downloads.start(page, `${SITE}/file`, 'save')
  time.now += 61_000
  await until('the download', () => claimed.length === 4)
  assert.deepEqual(claimed, [false, true, false, false])
})

test('what the menu opens is a private copy, named for what it really is', async () => {
  const { seen, openFolder, time, page, downloads, serve } = await start()
  serve('/clip', 'video/quicktime', 'clip.final.exe')
  const old = join(openFolder, 'm-old')
  mkdirSync(old, { recursive: true })
  utimesSync(old, 0, (time.now - 25 * 60 * 60_000) / 1000)
  mkdirSync(join(openFolder, 'm-new'))
  downloads.start(page, `${SITE}/clip`, 'open')
  const path = await until('the copy', () => seen.opened[0])
  assert.match(relative(openFolder, path), /^m-\w+\/clip\.final\.mov$/)
  assert.equal(readFileSync(path, 'utf8'), 'bytes')
  assert.equal(statSync(dirname(path)).mode & 0o777, 0o700)
  assert.deepEqual([readdirSync(openFolder).includes('m-old'), readdirSync(openFolder).length], [false, 2])
})

test('what another user puts in the way of the copies keeps nothing from opening', async () => {
  const { seen, openFolder, page, downloads, serve } = await start()
  serve('/clip', 'video/mp4', 'clip')
  symlinkSync('nowhere', openFolder)
  downloads.start(page, `${SITE}/clip`, 'open')
  const path = await until('the copy', () => seen.opened[0])
  assert.match(relative(openFolder, path), /^\.\.\/open-media-\w+\/clip\.mp4$/)
})

test('a file that a page made itself comes without a type, and opens by the ending of its name', () => {
  for (const [name, ending] of [
    ['download.PNG', '.png'],
    ['download.html', undefined],
    ['download', undefined],
  ] as const)
    assert.equal(openableEnding({ type: '', name }), ending)
  assert.equal(openableEnding({ type: 'text/html', name: 'page.png' }), undefined)
})

test('what can’t be opened or downloaded is said, and leaves nothing behind', async () => {
  const { shell, seen, person, openFolder, lines, page, downloads, serve } = await start()
  assert.equal(downloads.start(page, 'file:///etc/passwd', 'save'), false)
  serve('/page', 'text/html', 'page.png')
  downloads.start(page, `${SITE}/page`, 'open')
  assert.equal((await person.answer()).message, "This file can't be opened from here. Use Save As… instead.")
  assert.throws(() => readdirSync(openFolder))

  shell.desk.openPath = async () => 'no app for it'
  serve('/clip', 'video/mp4', 'clip')
  downloads.start(page, `${SITE}/clip`, 'open')
  assert.equal((await person.answer()).detail, 'no app for it')

  page.close()
  assert.equal(downloads.start(page, `${SITE}/clip`, 'save'), false)
  assert.match(lines[0] ?? '', /^context menu download failed: /)
  await nextTurn()
  assert.deepEqual(seen.opened, [])
})

test('names are safe to write and keep what people know them by', () => {
  for (const [suggested, ending, expected] of [
    ['../../evil/clip.mp4', '.mp4', 'clip.mp4'],
    ['CON', '.png', '_CON.png'],
    ['com1.tar.gz', '.png', '_com1.tar.png'],
    ['', '.webm', 'media.webm'],
    ['a<>b:"|?*c.jpg', '.jpg', 'abc.jpg'],
    ['..\\ .x\u0000y. ', '.gif', 'xy.gif'],
    ['x'.repeat(90), '.png', `${'x'.repeat(80)}.png`],
  ] as const)
    assert.equal(mediaCopyName(suggested, ending), expected)
  for (const [name, type, expected] of [
    ['report.pdf', 'application/pdf', 'report.pdf'],
    ['report', 'application/pdf', 'report'],
    ['', 'image/png', 'download.png'],
  ] as const)
    assert.equal(savedName({ name, type }), expected)
})
