import { type SpeechEnd, type SpeechSink, type SpeechTarget, sinkFor } from './speech-target.ts'
import { createSpeechTranscript, type SpeechLine } from './speech-transcript.ts'

const RELEASE_MODIFIERS = ['control', 'option', 'shift', 'command'] as const
export type ReleaseModifier = (typeof RELEASE_MODIFIERS)[number]

const ENDPOINT = { leastMs: 250, mostMs: 5_000 }

export interface SpeechWishes {
  /** The helper ends by itself once nothing new was heard for so long; 0 for never. */
  readonly endpointMs: number
  /** It ends, too, once the person lets go of any of these. */
  readonly finishOnRelease: readonly ReleaseModifier[]
}

/** What a helper tells: any number of lines, then one end. */
export interface HelperEvents {
  line(text: string): void
  exited(code: number | null): void
  failed(reason: 'helper-start-failed' | 'helper-build-failed'): void
}

/** A program that runs the system's recogniser for one session. */
interface SpeechHelper {
  /** At once. Nobody waits for what it heard. */
  stop(): void
  /** It says what it heard, and ends. */
  finish(): void
  /** Settles once it has ended and nothing of it is left. */
  readonly ended: Promise<unknown>
}

export type StartHelper = (wishes: SpeechWishes, events: HelperEvents) => SpeechHelper

interface Session {
  readonly target: SpeechTarget
  readonly sink: SpeechSink
  forgetTarget(): void
  helper?: SpeechHelper
}

export type Speech = ReturnType<typeof createSpeech>

/**
 * The system's own recogniser, for whoever asked last: the app listens once at a time. A session that was stopped or
 * replaced is over at once, whatever its helper still says.
 */
export function createSpeech({ startHelper }: { startHelper: StartHelper }) {
  let current: Session | undefined
  const ending = new Set<Promise<unknown>>()

  return {
    /** Fails where the system has no room for another helper's files. All else is told to the target. */
    start(target: SpeechTarget, options?: unknown) {
      const before = current
      stop()
      before?.sink.replaced()
      const sink = sinkFor(target)
      const session: Session = { target, sink, forgetTarget: sink.whenGone(() => current === session && stop()) }
      current = session
      try {
        const helper = startHelper(
          wishesFrom(options),
          hearing(sink, () => current === session, leave),
        )
        session.helper = helper
        ending.add(helper.ended)
        void helper.ended.finally(() => ending.delete(helper.ended))
      } catch (error) {
        if (current === session) leave()
        throw error
      }
    },
    /** Only its own target ends a session, and hears nothing more of it. */
    stop(target: SpeechTarget) {
      if (current?.target === target) stop()
    },
    /** Its target still hears the end. */
    finish(target: SpeechTarget) {
      if (current?.target === target) current.helper?.finish()
    },
    busy: () => current !== undefined,
    /** Ends whatever listens. Settles once no helper is left. */
    async close() {
      stop()
      await Promise.all(ending)
    },
  }

  function stop() {
    const stopped = current
    leave()
    stopped?.helper?.stop()
  }

  function leave() {
    current?.forgetTarget()
    current = undefined
  }
}

/** Reads what one helper says, and tells the sink for as long as the session is the current one. */
function hearing(sink: SpeechSink, isCurrent: () => boolean, leave: () => void): HelperEvents {
  const join = createSpeechTranscript()
  let trouble: string | undefined
  let isComplete = false

  function end(info: SpeechEnd) {
    if (!isCurrent()) return
    leave()
    sink.end(info)
  }

  return {
    line(text) {
      const line = read(text)
      if (!line) return
      if (typeof line.error === 'string') trouble = line.error
      if (line.partial === false && typeof line.text === 'string') isComplete = true
      if (isCurrent()) sink.transcript(join(line))
    },
    exited(code) {
      if (trouble !== undefined) end({ code: 1, reason: trouble })
      else if (isComplete && code === 0) end({ code: 0, reason: 'completed' })
      else end({ code: 1, reason: 'helper-exited' })
    },
    failed: (reason) => end({ code: 1, reason }),
  }
}

function read(text: string): SpeechLine | undefined {
  try {
    const line = JSON.parse(text)
    return typeof line === 'object' && line !== null ? line : undefined
  } catch {
    return undefined
  }
}

/** Pages may ask for anything. */
function wishesFrom(options: unknown): SpeechWishes {
  const { endpointMs, finishOnRelease } = Object(options) as Record<string, unknown>
  const ms = typeof endpointMs === 'number' && Number.isFinite(endpointMs) && endpointMs > 0 ? endpointMs : 0
  const named = Array.isArray(finishOnRelease) ? [...new Set(finishOnRelease)] : []
  return {
    endpointMs: ms && Math.min(Math.max(Math.round(ms), ENDPOINT.leastMs), ENDPOINT.mostMs),
    finishOnRelease: named.filter((name) => RELEASE_MODIFIERS.includes(name)),
  }
}
