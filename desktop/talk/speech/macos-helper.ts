import { execFile, spawn } from 'node:child_process'
import { closeSync, constants, openSync, readFileSync, writeFileSync } from 'node:fs'
import { promisify } from 'node:util'
import { type Clock, every, realClock } from '../../ground/clock.ts'
import { createHelperLines } from './helper-lines.ts'
import { makeSessionFolder } from './session-folder.ts'
import type { SpeechWishes, StartHelper } from './speech.ts'

const run = promisify(execFile)
const LOOK_MS = 50
const PIPE_MS = 5_000

/**
 * On macOS a small app of our own listens, and only the system's `open` may start it: whoever uses speech or the microphone
 * under another app's identity is ended. So there are no pipes to it, only a folder. It writes into a file there, ends at
 * the sight of another, and knows by a pipe to which nobody writes whether this app still lives.
 */
export function macosHelper({
  open = '/usr/bin/open',
  bundle,
  build = async () => {},
  temp,
  clock = realClock,
}: {
  /** The system's program that opens apps. */
  open?: string
  /** The helper's own app. */
  bundle: string
  /** Makes it anew where its source is newer. */
  build?: () => Promise<unknown>
  /** The system's folder for what is soon of no use. */
  temp: string
  clock?: Clock
}): StartHelper {
  return (wishes, events) => {
    const folder = makeSessionFolder(temp)
    const [output, errors] = [folder.file('stdout.ndjson'), folder.file('stderr.log')]
    const [stop, finish, lifeline] = [folder.file('stop'), folder.file('finish'), folder.file('owner.pipe')]
    try {
      for (const file of [output, errors]) writeFileSync(file, '')
    } catch (error) {
      folder.clear()
      throw error
    }

    let state: 'building' | 'starting' | 'listening' | 'stopped' = 'building'
    const isStopped = () => state === 'stopped'
    let owner: number | undefined
    const ended = listen().then(
      (code) => {
        close()
        events.exited(code)
      },
      () => {
        close()
        events.failed(state === 'building' ? 'helper-build-failed' : 'helper-start-failed')
      },
    )
    return {
      stop() {
        if (state === 'listening') return leaveWord(stop, 'stop')
        state = 'stopped'
        folder.clear()
      },
      // One that has yet to start finds it there.
      finish: () => leaveWord(finish, 'finish'),
      ended,
    }

    async function listen(): Promise<number | null> {
      await build()
      if (isStopped()) return null
      state = 'starting'
      await run('/usr/bin/mkfifo', ['-m', '600', lifeline], { timeout: PIPE_MS })
      if (isStopped()) return null
      owner = holdOpen(lifeline)
      state = 'listening'
      const lines = createHelperLines(events.line)
      let taken = 0
      function look() {
        const written = readWhole(output)
        lines.take(written.subarray(taken))
        taken = Math.max(taken, written.length)
      }
      const leave = every(clock, LOOK_MS, look)
      try {
        return await opened(open, [
          ...['-n', '-g', '-W', '-o', output, '--stderr', errors, bundle, '--args'],
          ...wishesInWords(wishes),
          ...['--stop-file', stop, '--finish-file', finish, '--lifeline-file', lifeline],
        ])
      } finally {
        leave()
        look()
      }
    }

    function close() {
      if (owner !== undefined) closeSync(owner)
      folder.clear()
    }
  }
}

/** Whoever reads there finds nothing while this app lives, and the end of the file once it is gone. */
function holdOpen(pipe: string): number {
  const { O_RDONLY, O_WRONLY, O_NONBLOCK } = constants
  // Without a reader, nobody can open it to write.
  const reader = openSync(pipe, O_RDONLY | O_NONBLOCK)
  try {
    return openSync(pipe, O_WRONLY | O_NONBLOCK)
  } finally {
    closeSync(reader)
  }
}

/** Settles once the opened app has ended. */
function opened(program: string, args: readonly string[]): Promise<number | null> {
  const { promise, resolve, reject } = Promise.withResolvers<number | null>()
  spawn(program, args, { stdio: 'ignore' }).on('error', reject).on('exit', resolve)
  return promise
}

const wishesInWords = ({ endpointMs, finishOnRelease }: SpeechWishes) => [
  ...(endpointMs ? ['--endpoint-ms', String(endpointMs)] : []),
  ...(finishOnRelease.length ? ['--finish-on-release', finishOnRelease.join(',')] : []),
]

function readWhole(file: string): Buffer {
  try {
    return readFileSync(file)
  } catch {
    return Buffer.alloc(0) // The next look may find it.
  }
}

function leaveWord(file: string, word: string) {
  try {
    writeFileSync(file, word)
  } catch {
    // The helper has just ended, or ends with this app.
  }
}
