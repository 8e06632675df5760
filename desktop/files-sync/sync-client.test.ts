import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { lstatSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createSyncClient, NoAnswerError, passStopper, SyncAuthError, SyncHttpError } from './sync-client.ts'

interface Asked {
  readonly at: string
  readonly headers: Headers
  readonly body: Buffer
}
type Answer = Response | Error | undefined

/** My Cloud as far as one test needs it: what it was asked, and what it says. */
function talk(
  t: TestContext,
  answer: (asked: Asked) => Answer,
  more: { chunkBytes?: number; minChunkBytes?: number } = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'sync-client-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const asked: Asked[] = []
  const client = createSyncClient({
    origin: 'https://my.cloud',
    async fetch(url, { method, headers, body, credentials, redirect }) {
      assert.deepEqual([credentials, redirect], ['include', 'error'])
      const one = {
        at: `${method} ${url.replace('https://my.cloud', '')}`,
        headers: new Headers(headers),
        body: Buffer.from((body as Uint8Array) ?? ''),
      }
      asked.push(one)
      const said = answer(one)
      if (said instanceof Error) throw said
      return said ?? Response.json({})
    },
    ...more,
  })
  const file = (text: string) => {
    const path = join(folder, 'file')
    writeFileSync(path, text)
    const { size, mtimeMs } = lstatSync(path)
    return { folderId: 'one', path: 'a.txt', file: path, size, mtimeMs, sha256: hash('sha256', text), baseSha256: null }
  }
  const parts = () =>
    asked.filter(({ at }) => at.startsWith('PUT')).map(({ at, body }) => [Number(at.split('=')[1]), body.length])
  return { client, asked, file, parts, folder }
}
const tooLong = () => new DOMException('it took too long', 'TimeoutError')

/** Takes every part that isn't refused, from this byte on. */
const takes =
  (received: number, refuse: (bytes: number) => Answer = () => undefined) =>
  ({ at, body }: Asked) => {
    if (at.endsWith('/uploads')) return Response.json({ uploadId: 'u', received })
    if (!at.startsWith('PUT')) return Response.json({})
    return refuse(body.length) ?? Response.json({ received: Number(at.split('=')[1]) + body.length })
  }

test('every request is background work with the window’s sign-in, and a stranger’s answer is no empty list', async (t) => {
  const proxy = new Response('<h1>Welcome to our hotel</h1>')
  const said: Record<string, Answer> = {
    'GET /api/sync/folders/one/files': proxy,
    'GET /api/sync/folders/two/files': Response.json({ files: null }),
    'GET /api/sync': new Response('', { status: 401 }),
    'GET /api/bots?messages=0': new TypeError('fetch failed'),
    'POST /api/sync/folders/one/ops': Response.json({ error: 'busy' }, { status: 503 }),
  }
  const { client, asked } = talk(t, ({ at }) => said[at])
  await assert.rejects(client.files('one'), /does not understand/)
  await assert.rejects(client.files('two'), /does not understand/)
  const failures = await Promise.all(
    [client.summary(), client.bots(), client.ops('one', [])].map((one) => one.catch((error) => error)),
  )
  assert.deepEqual(
    failures.map((one) => one.constructor),
    [SyncAuthError, NoAnswerError, SyncHttpError],
  )
  assert.deepEqual(failures.map(passStopper), [true, true, false])
  assert.equal(failures[2].message, 'busy')
  for (const { headers } of asked)
    assert.deepEqual([headers.get('x-kiv-background'), headers.get('origin')], ['1', 'https://my.cloud'])
})

test('an upload goes on where My Cloud stands, in smaller parts where they don’t get through', async (t) => {
  const proxy = talk(
    t,
    takes(8, (bytes) => (bytes > 16 ? new Response('', { status: 413 }) : undefined)),
    {
      chunkBytes: 32,
      minChunkBytes: 8,
    },
  )
  assert.deepEqual(await proxy.client.upload(proxy.file('x'.repeat(40))), { ok: true })
  assert.deepEqual(proxy.parts(), [
    [8, 32],
    [8, 16],
    [24, 16],
  ])

  const slow = talk(
    t,
    takes(0, (bytes) => (bytes > 8 ? tooLong() : undefined)),
    { chunkBytes: 32, minChunkBytes: 8 },
  )
  assert.deepEqual(await slow.client.upload(slow.file('x'.repeat(32))), { ok: true })
  assert.deepEqual(
    slow.parts().map(([, length]) => length),
    [32, 16, 8, 8, 8, 8],
  )
  const dead = talk(t, takes(0, tooLong), { chunkBytes: 8, minChunkBytes: 8 })
  const failure = await dead.client.upload(dead.file('x'.repeat(32))).catch((error) => error)
  assert.match(failure.message, /too slow/)
  assert.equal(passStopper(failure), false)

  // My Cloud has less of it than it said, and then never gets any further.
  const stuck = talk(
    t,
    takes(5, () => Response.json({ received: 3 }, { status: 409 })),
  )
  await assert.rejects(stuck.client.upload(stuck.file('x'.repeat(9))), /does not understand/)
})

test('a file that changes on its way is not taken for the new one, and takes turns with others', async (t) => {
  const short = talk(t, takes(0))
  await assert.rejects(short.client.upload({ ...short.file('x'), size: 10 }), /changed while it was being sent/)
  assert.equal(short.asked.length, 1)

  const edited = talk(t, takes(0))
  const file = edited.file('12345')
  await assert.rejects(edited.client.upload({ ...file, mtimeMs: file.mtimeMs - 1 }), /changed while it was being sent/)
  assert.ok(!edited.asked.some(({ at }) => at.endsWith('/commit')))

  const long = talk(t, takes(0), { chunkBytes: 2 })
  let turns = 2
  const goesOn = () => turns-- > 0
  assert.deepEqual(await long.client.upload({ ...long.file('12345678'), goesOn }), { paused: true })
  assert.equal(long.parts().length, 2)
})

test('My Cloud can be full, or have another version by now', async (t) => {
  const full = talk(t, () => Response.json({ neededBytes: 9, freeBytes: 1 }, { status: 507 }))
  assert.deepEqual(await full.client.upload(full.file('x')), { full: true, neededBytes: 9, freeBytes: 1 })
  const current = { path: 'a.txt', size: 1, mtimeMs: 1, sha256: 'b'.repeat(64) }
  const other = talk(t, (asked) =>
    asked.at.endsWith('/commit') ? Response.json({ current }, { status: 409 }) : takes(0)(asked),
  )
  assert.deepEqual(await other.client.upload(other.file('x')), { conflict: true, current })
})

test('a download goes on where it broke off, and one that is whole asks for nothing', async (t) => {
  const { client, asked, folder } = talk(t, ({ headers }) =>
    headers.has('range')
      ? new Response('world', { status: 206, headers: { 'x-kiv-sha256': 'abc' } })
      : new Response('hello world'),
  )
  const temporary = join(folder, 'half')
  writeFileSync(temporary, 'hello ')
  const file = { folderId: 'one', path: 'ä b.txt', size: 11 }
  assert.deepEqual(await client.download(file, temporary), { sha256: 'abc' })
  assert.equal(asked[0]?.headers.get('range'), 'bytes=6-')
  assert.equal(asked[0]?.at, 'GET /api/sync/folders/one/file?path=%C3%A4%20b.txt')
  assert.deepEqual(await client.download(file, temporary), { sha256: null })
  assert.equal(asked.length, 1)
  // There is less of it now than had come before.
  writeFileSync(temporary, 'an older, longer text')
  await client.download(file, temporary)
  assert.equal(readFileSync(temporary, 'utf8'), 'hello world')

  const slow = talk(t, tooLong)
  await assert.rejects(slow.client.download(file, join(slow.folder, 'half')), /too slow/)
  const silent = await slow.client.stagedFile('one', 'change', temporary, () => true).catch((error) => error)
  assert.deepEqual([/too slow/.test(silent.message), passStopper(silent)], [true, false])
})
