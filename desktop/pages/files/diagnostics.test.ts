import assert from 'node:assert/strict'
import { linkSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { buildDiagnosticsReport, diagnosticsFileName } from './diagnostics-report.ts'
import { readSafeLogTail } from './log-tail.ts'
import { redactSecrets } from './secret-masks.ts'

const folder = mkdtempSync(join(tmpdir(), 'diagnostics-'))
after(() => rmSync(folder, { recursive: true }))
const letters = (count: number) => 'a'.repeat(count)

test('of each secret only the length is left', () => {
  const cases: [string, string][] = [
    ['count=7 tokens: 1234', 'count=7 tokens=«redacted 4 chars»'],
    ['{"kiv_groq_api_key":"abcdef","x":1}', '{"kiv_groq_api_key=«redacted 6 chars»,"x":1}'],
    ['KIV_USER_DATA=/home/x y', 'KIV_USER_DATA=«redacted 7 chars» y'],
    ['Authorization: Bearer abcdefghij', 'Authorization=«redacted 17 chars»'],
    ['"authorization": "Basic abc=", x', '"authorization=«redacted 10 chars», x'],
    ['Set-Cookie: a=1; b=2\nnext', 'Set-Cookie=«redacted 8 chars»\nnext'],
    ['sent bearer abcdefgh', 'sent bearer «redacted 8 chars»'],
    ['my_secret=\'abc\'; password="two words".', 'my_secret=«redacted 3 chars»; password=«redacted 9 chars».'],
    ['"token":"one\ntwo"', '"token=«redacted 7 chars»'],
    ['{\\"apiKey\\":\\"abc def\\",\\"n\\":1}', '{\\"apiKey=«redacted 7 chars»,\\"n\\":1}'],
    ['token="cut off\nnext', 'token=«redacted 7 chars»\nnext'],
    [
      'GET https://u:p@h.example/path?q=1#f 200',
      'GET https://«redacted credentials»@h.example/path?«redacted URL parameters» 200',
    ],
    ['marlzelk://pair#code', 'marlzelk://pair?«redacted URL parameters»'],
    [
      '-----BEGIN RSA PRIVATE KEY-----\nabc\n-----END RSA PRIVATE KEY-----',
      '-----BEGIN RSA PRIVATE KEY-----«redacted private key»-----END RSA PRIVATE KEY-----',
    ],
    ['-----BEGIN PRIVATE KEY-----\nabc', '-----BEGIN PRIVATE KEY-----«redacted private key»'],
    ["tokens: [ 'one', 'two' ], n: 1", 'tokens=«redacted 16 chars», n: 1'],
    ["'set-cookie': [\n  'sid=abc; Path=/'\n],", "'set-cookie=«redacted 23 chars»,"],
    ['sent kiv_session_8799_a=bcd; Path=/', 'sent «redacted 22 chars»; Path=/'],
    [`not valid: eyJ${letters(10)}.${letters(10)}.abc`, 'not valid: «redacted 28 chars»'],
    [`got gsk_${letters(40)}.`, 'got «redacted 44 chars».'],
    [`task-${letters(16)} sk-short`, `task-${letters(16)} sk-short`],
  ]
  for (const [text, expected] of cases) assert.equal(redactSecrets(text), expected)
})

test('no log can hold the app up', () => {
  const began = performance.now()
  const size = 256 * 1024
  const pieces = [
    'a',
    'a-',
    'token',
    'token=[',
    'token="',
    "token='",
    'x://a@',
    'cookie:"',
    '-----BEGIN PRIVATE KEY-----',
  ]
  const starts = ['token=\\', 'token ', 'bearer ', 'authorization: a']
  for (const piece of pieces) redactSecrets(piece.repeat(size / piece.length))
  for (const start of starts) redactSecrets(start + (start.at(-1) as string).repeat(size))
  assert.ok(performance.now() - began < 10_000)
})

test('a log’s last whole lines are read, and only from a file that is plainly its own', async () => {
  const log = join(folder, 'server.log')
  writeFileSync(log, 'first\nsecond\nthird\n')
  assert.equal(await readSafeLogTail(log, 19), 'first\nsecond\nthird\n')
  assert.equal(await readSafeLogTail(log, 18), 'second\nthird\n')
  assert.equal(await readSafeLogTail(log, 3), '')
  symlinkSync(log, join(folder, 'link.log'))
  assert.equal(await readSafeLogTail(join(folder, 'link.log')), '')
  linkSync(log, join(folder, 'twin.log'))
  for (const path of [log, folder, join(folder, 'none.log')]) assert.equal(await readSafeLogTail(path), '')
})

test('a report shows switches and counts, and says what is missing', () => {
  const nothing = { timings: '', crashLog: ' \n', serverLog: '', updaterLog: '' }
  const now = new Date('2026-03-05T09:07:02Z')
  const configuration = {
    groq: { set: true, name: 'mine' },
    bots: 3,
    a: { b: { c: { d: 1, e: { f: 2 } } } },
    list: [1],
  }
  const report = buildDiagnosticsReport({ app: { version: '1.0.0', packaged: true }, configuration, ...nothing, now })
  assert.equal(
    report,
    `Marlzelk diagnostics
Generated: 2026-03-05T09:07:02.000Z

## App
version=1.0.0
packaged=true

## Configuration
# presence/count/mode only — credentials stay OS-encrypted and are never read
a.b.c.d=1
bots=3
groq.set=true

## Performance
(server timings unavailable)

## Desktop crash events — privacy-safe metadata only
(no desktop crash events available)

## Server log tail
(server log unavailable)

## Updater log tail — credentials and URL parameters auto-masked
(updater log unavailable)
`,
  )
  const full = { ...nothing, timings: '## Timings\r\nslow', serverLog: 'token=abc' }
  const other = buildDiagnosticsReport({ app: {}, configuration: null, ...full })
  assert.match(other, /\(no configuration summary available\)\n\n## Timings\nslow\n\n/)
  assert.match(other, /## Server log tail — known credential patterns auto-masked\ntoken=«redacted 3 chars»\n/)
  assert.equal(diagnosticsFileName(new Date(2026, 2, 5, 9, 7, 2)), 'marlzelk-diagnostics-20260305-090702.txt')
})
