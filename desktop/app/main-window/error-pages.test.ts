import assert from 'node:assert/strict'
import { test } from 'node:test'
import { englishText } from '../../ground/words/native-text.ts'
import { buildErrorPage, desktopViewerErrorPage, SERVER_LOG_LINK } from './error-pages.ts'

const english = { ...englishText, lang: 'en' }
const logDir = "/home/o'neil & co/logs"
const path = '/home/o&#39;neil &#38; co/logs/server.log'

function open(address: string) {
  const prefix = 'data:text/html;charset=utf-8,'
  assert.ok(address.startsWith(prefix))
  const page = decodeURIComponent(address.slice(prefix.length))
  return { page, paragraphs: [...page.matchAll(/<p>(.*)<\/p>/g)].map(([, text]) => text ?? '') }
}
const linkIn = (text = '') => /<a .*<\/a>/.exec(text)?.[0] ?? ''

test('the server’s page says what happened, where to look and what goes on', () => {
  const slow = open(buildErrorPage({ allPortsOccupied: false, logDir }, english))
  assert.match(slow.page, /<h2>Couldn't start the bot server<\/h2>/)
  const [text] = slow.paragraphs
  const link = linkIn(text)
  assert.ok(link.includes(`href="${SERVER_LOG_LINK}" target="_blank" rel="noopener"`) && link.endsWith(`>${path}</a>`))
  assert.equal(
    text,
    `The background server didn&#39;t come up in time — this is usually slow startup, not a port conflict. Quit and reopen Marlzelk. If it keeps happening, check ${link}.`,
  )

  const full = open(buildErrorPage({ diskFull: true, allPortsOccupied: false, logDir }, english))
  assert.match(full.paragraphs[0] ?? '', /^The disk is full\. Make some room/)

  const taken = open(buildErrorPage({ allPortsOccupied: true, logDir, keepTrying: true }, english))
  assert.match(taken.paragraphs[0] ?? '', /^Every Marlzelk port answered health checks from another process/)
  assert.match(taken.paragraphs[1] ?? '', /^This computer is an always-on home.* every 5 minutes\.$/)
})

test('each language puts the link where its sentence has it, and reads its own way', () => {
  const say = (sentence: string) => ({
    t: (key: string) => (key.endsWith('keepsHappening') ? sentence : 'x'),
    lang: 'fa',
  })
  const sentences = { 'اگر {log} را': /^x اگر <a .*<\/a> را$/, "d'abord": /^x d'abord<a .*<\/a>$/ }
  for (const [sentence, expected] of Object.entries(sentences)) {
    const { page, paragraphs } = open(buildErrorPage({ allPortsOccupied: false, logDir }, say(sentence)))
    assert.match(paragraphs[0] ?? '', expected)
    assert.match(page, /<html lang="fa" dir="rtl">/)
  }
})

test('the viewer’s page takes nothing it is given for markup', () => {
  const { page, paragraphs } = open(
    desktopViewerErrorPage('<img src=x>', 'https://a.example/?a=1&b="><script>', english),
  )
  assert.deepEqual(paragraphs, ['&lt;img src=x&gt;'])
  assert.match(
    page,
    /<a href="https:\/\/a\.example\/\?a=1&amp;b=&quot;&gt;&lt;script&gt;" target="_blank" rel="noreferrer">/,
  )
})
