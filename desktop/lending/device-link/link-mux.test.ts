import assert from 'node:assert/strict'
import { Duplex, duplexPair } from 'node:stream'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createLinkMux, type Opened, type StreamAnswer, type StreamTarget } from './link-mux.ts'

const WINDOW = 262_144

/** Both ends of a link, each message on its way for a moment. What is accepted is answered by `accept`. */
function link(t: TestContext, accept: (target: StreamTarget) => Promise<StreamAnswer>, most?: number) {
  const clock = createMadeUpClock()
  const said: string[] = []
  const cloud = createLinkMux({
    clock,
    ...(most && { most }),
    send(frame) {
      if (typeof frame === 'string') said.push(frame)
      setImmediate(() => here.receive(frame))
    },
  })
  const here = createLinkMux({ accept, clock, send: (frame) => void setImmediate(() => cloud.receive(frame)) })
  t.after(() => {
    cloud.close()
    here.close()
  })
  return { cloud, here, clock, said }
}

/** Joins an opened stream to a socket, and answers that socket's other side. */
function joined(opened: Opened, early: Uint8Array[] = []) {
  assert.ok('join' in opened)
  const [near, far] = duplexPair()
  opened.join(far, early)
  return near
}

/** A socket that takes nothing before it may. */
function slowSocket() {
  const written: Buffer[] = []
  const waiting: (() => void)[] = []
  let isStuck = true
  const socket = new Duplex({
    read() {},
    writableHighWaterMark: 1,
    write(bytes, _, done) {
      const take = () => {
        if (!socket.destroyed) written.push(bytes)
        done()
      }
      if (isStuck) waiting.push(take)
      else take()
    },
  })
  return {
    socket,
    written,
    goOn() {
      isStuck = false
      for (const take of waiting.splice(0)) take()
    },
  }
}

async function until(isSo: () => boolean) {
  for (let turns = 0; !isSo(); turns += 1) {
    assert.ok(turns < 10_000, 'it never came')
    await settle()
  }
}

test('an answer arrives whole, though whoever asked had finished and the site has closed', async (t) => {
  // The first waits at the end that asked, the last bytes of the second at the other.
  for (const parts of [['all of it'], ['answer '.repeat(WINDOW / 7), 'and its end']]) {
    const site = new Duplex({ read() {}, write: (_bytes, _encoding, done) => done() })
    const { cloud, here } = link(t, async () => ({ socket: site }))
    const slow = slowSocket()
    const opened = await cloud.open({ host: 'a.example', port: 80 })
    assert.ok('join' in opened)
    opened.join(slow.socket)
    slow.socket.push('question')
    slow.socket.push(null)
    await until(() => site.writableFinished)

    for (const part of parts) site.push(part)
    await until(() => site.readableLength === 0)
    site.push(null)
    // As a connection does, whether or not anybody reads.
    site.read(0)
    await until(() => site.closed)
    for (let turns = 0; turns < 10; turns += 1) await settle()
    slow.goOn()
    await until(() => slow.socket.destroyed)
    assert.equal(Buffer.concat(slow.written).toString(), parts.join(''))
    await until(() => cloud.size() + here.size() === 0)
  }
})

test('what was said before the stream stood comes first, and a socket that goes away takes the stream along', async (t) => {
  const [site, socket] = duplexPair()
  const asked: StreamTarget[] = []
  const { cloud, here, said } = link(t, async (target) => {
    asked.push(target)
    return { socket }
  })
  const near = joined(await cloud.open({ browser: 'bot-a' }), [Buffer.alloc(0), Buffer.from('one ')])
  near.write('two')
  let heard = ''
  site.on('data', (bytes) => {
    heard += bytes
  })
  await until(() => heard === 'one two')
  assert.deepEqual([said[0], asked], ['{"t":"open","id":1,"browser":"bot-a"}', [{ browser: 'bot-a' }]])
  socket.destroy()
  await until(() => cloud.size() + here.size() === 0)
})

test('a slow reader costs one window, and bytes come on as it reads', async (t) => {
  const slow = slowSocket()
  const { cloud } = link(t, async () => ({ socket: slow.socket }))
  const near = joined(await cloud.open({ host: 'a.example', port: 80 }))
  const all = Buffer.alloc(4 * WINDOW, 'abcdefg')
  near.end(all)
  for (let turns = 0; turns < 200; turns += 1) await settle()
  const { writableLength: held } = slow.socket
  assert.ok(held <= WINDOW && held > WINDOW - 65_536, `${held} bytes lie there`)
  slow.goOn()
  await until(() => slow.socket.writableFinished)
  assert.ok(Buffer.concat(slow.written).equals(all))
})

/** One end that hears frames as a test writes them. */
function alone(t: TestContext, socket: Duplex) {
  const said: (string | Uint8Array)[] = []
  const mux = createLinkMux({ accept: async () => ({ socket }), send: (frame) => void said.push(frame) })
  t.after(mux.close)
  return {
    mux,
    said,
    tell: (frame: object) => mux.receive(JSON.stringify(frame)),
    data: (length: number) => mux.receive(new Uint8Array([0, 0, 0, 7, ...new Uint8Array(length)])),
  }
}

test('whoever sends more than there is room for, or gives back more than they got, loses that stream alone', async (t) => {
  const broken = {
    data: ({ data }: ReturnType<typeof alone>) => {
      for (let frames = 0; frames < 4; frames += 1) data(65_536)
      data(1)
    },
    credit: ({ tell }: ReturnType<typeof alone>) => tell({ t: 'credit', id: 7, bytes: 1 }),
  }
  for (const breakIt of Object.values(broken)) {
    const end = alone(t, slowSocket().socket)
    end.tell({ t: 'open', id: 7, host: 'a.example', port: 80 })
    await settle()
    for (const nonsense of [
      'no JSON',
      '7',
      '{"t":"credit","id":7,"bytes":-1}',
      '{"t":"toString","id":7}',
      '{"t":"end","id":0}',
    ])
      end.mux.receive(nonsense)
    assert.deepEqual(end.said, ['{"t":"opened","id":7}'])
    breakIt(end)
    assert.deepEqual([end.said.at(-1), end.mux.size()], ['{"t":"close","id":7}', 0])
  }
})

test('many small messages to a stuck socket become few writes, and its end comes after them', async (t) => {
  const slow = slowSocket()
  const { tell, data, said } = alone(t, slow.socket)
  tell({ t: 'open', id: 7, host: 'a.example', port: 80 })
  await settle()
  for (let frames = 0; frames < 100_000; frames += 1) data(0)
  assert.equal(slow.written.length, 0)
  for (let frames = 0; frames < WINDOW; frames += 1) data(1)
  tell({ t: 'end', id: 7 })
  assert.equal(slow.socket.writableEnded, false)
  slow.goOn()
  await until(() => slow.socket.writableFinished)
  assert.equal(Buffer.concat(slow.written).length, WINDOW)
  assert.ok(slow.written.length <= 68, `${slow.written.length} writes`)
  assert.match(String(said[1]), /^{"t":"credit","id":7,"bytes":\d{5,}}$/)
})

test('who opens a stream hears at once why there is none, and isn’t left waiting when the link ends', async (t) => {
  const answers = [{ refused: 'home-network' }, { failed: 'unreachable' }]
  const { cloud, clock } = link(t, async () => answers.shift() ?? new Promise(() => {}), 3)
  const open = () => cloud.open({ chrome: true })
  assert.deepEqual([await open(), await open()], [{ refused: 'home-network' }, { failed: 'unreachable' }])
  const late = open()
  await clock.pass(20_000)
  assert.deepEqual(await late, { gone: true })
  const waiting = [open(), open(), open()]
  assert.deepEqual(await open(), { failed: 'busy' })
  cloud.close()
  assert.deepEqual(await Promise.all([...waiting, open()]), Array(4).fill({ gone: true }))
})
