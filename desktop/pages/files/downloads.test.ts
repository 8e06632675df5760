import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import { installDownloads } from './downloads.ts'
import { collisionFreeDownloadPath, defaultSaveName } from './free-names.ts'

const begin = async (now?: () => number, isAway = false) => {
  const { shell, web, inside, openPage, seen } = createMemoryShell()
  const folder = shell.life.folder('downloads')
  const told: string[] = []
  installDownloads({
    profile: shell.profiles.get(),
    folder: () => (isAway ? join(folder, 'away') : folder),
    home: folder,
    reveal: shell.desk.reveal,
    isTakenCareOf(download) {
      if (download.name === 'film.mp4') download.saveTo('/dev/full')
      return ['picture.png', 'film.mp4'].includes(download.name)
    },
    tellLost: async (name, why) => void told.push(`${name}: ${why}`),
    ...(now && { now }),
  })
  const page = inside(await openPage('https://a.example/'))
  const offer = (name: string) => {
    const address = `https://a.example/${encodeURIComponent(name)}`
    const headers = { 'content-disposition': `attachment; filename="${name}"` }
    web.reply(address, () => new Response(name, { headers }))
    return address
  }
  return { folder, page, offer, web, seen, told }
}

test('downloads replace nothing, not even each other, and one window shows all that come together', async () => {
  const { folder, page, offer, seen } = await begin()
  writeFileSync(join(folder, 'report.tar.gz'), 'older')
  symlinkSync(join(folder, '../planted'), join(folder, 'outside.txt'))
  const report = offer('report.tar.gz')
  await Promise.all([page.download(report), page.download(report), page.download(offer('../../outside.txt'))])
  const names = ['outside (1).txt', 'report.tar (1).gz', 'report.tar (2).gz']
  await until('all to be there', () => names.every((name) => existsSync(join(folder, name))))
  assert.equal(seen.revealed.length, 1)
  assert.ok(names.some((name) => join(folder, name) === seen.revealed[0]))
  assert.deepEqual(readdirSync(folder).sort(), [names[0], 'outside.txt', ...names.slice(1), 'report.tar.gz'])
  assert.equal(readFileSync(join(folder, 'report.tar.gz'), 'utf8'), 'older')
  assert.ok(!existsSync(join(folder, '../planted')))
})

test('while the disk for downloads is away, they come to the home folder, and are shown there', async () => {
  const { folder, page, offer, seen } = await begin(undefined, true)
  await page.download(offer('ticket.pdf'))
  await until('the download', () => seen.revealed.length > 0)
  assert.deepEqual([seen.revealed, readdirSync(folder)], [[join(folder, 'ticket.pdf')], ['ticket.pdf']])
})

test('a name that is too long for the disk is cut, and the file is there to be seen', async () => {
  const { folder, page, offer } = await begin()
  await page.download(offer(`${'title '.repeat(50)}.pdf`))
  await until('the file', () => readdirSync(folder).some((name) => /^title .*[.]pdf$/.test(name)))
})

test('a page that goes on saving by itself doesn’t bring up the file manager again', async () => {
  let minutes = 0
  const { folder, page, offer, seen } = await begin(() => minutes * 60_000)
  for (const name of ['one.txt', 'two.txt']) {
    await page.download(offer(name))
    await until('the file', () => existsSync(join(folder, name)))
    minutes += 1
  }
  assert.deepEqual(seen.revealed, [join(folder, 'one.txt')])
})

test('a file that came to lie there while a download ran is kept', async () => {
  const { folder, page, offer, web, seen } = await begin()
  const address = offer('slow.txt')
  const body = {
    pull(stream: ReadableStreamDefaultController) {
      writeFileSync(join(folder, 'slow.txt'), 'mine')
      stream.enqueue(Buffer.from('theirs'))
      stream.close()
    },
  }
  web.reply(address, () => new Response(new ReadableStream(body, { highWaterMark: 0 })))
  await page.download(address)
  await until('the download', () => seen.revealed.length > 0)
  const texts = ['slow.txt', 'slow (1).txt'].map((name) => readFileSync(join(folder, name), 'utf8'))
  assert.deepEqual(texts, ['mine', 'theirs'])
})

test('the person hears that the disk is full, once, whoever saves the download', async () => {
  const { page, offer, told } = await begin()
  for (let time = 0; time < 2; time += 1) await page.download(offer('film.mp4'))
  await until('the word', () => told.length > 0)
  assert.deepEqual(told, ['film.mp4: no-room'])
})

test('a download that breaks off is told, not shown, and one that somebody else saves is left alone', async () => {
  const { folder, page, offer, web, seen, told } = await begin()
  web.fail('https://a.example/lost.txt')
  await page.download('https://a.example/lost.txt')
  await page.download(offer('picture.png'))
  await page.download(offer('last.txt'))
  await until('the last one', () => seen.revealed.length > 0)
  assert.deepEqual(seen.revealed, [join(folder, 'last.txt')])
  assert.deepEqual([readdirSync(folder), told], [['last.txt'], ['lost.txt: interrupted']])
})

test('a copy’s proposed name counts from two, and a download’s path is never given up on', async () => {
  const { folder } = await begin()
  const names = ['report.docx', 'report (2).docx', 'report (3).docx']
  for (const name of names) {
    assert.equal(await defaultSaveName(folder, 'report.docx'), name)
    writeFileSync(join(folder, name), '')
  }
  const long = 'x'.repeat(300)
  assert.equal(collisionFreeDownloadPath(folder, long), join(folder, long))
})
