import type { AppWindow } from '../../../platform/windows.ts'
import type { SpeechLine } from './speech-transcript.ts'

/** Why a session ended: 0 when all was heard, 1 when it failed, 2 where nothing can listen. */
export interface SpeechEnd {
  readonly code: 0 | 1 | 2
  readonly reason: string
}

/** Somebody in the app itself who listens. */
export interface SpeechListener {
  /** All that was heard so far. */
  transcript(line: SpeechLine): void
  end(info: SpeechEnd): void
  /** Somebody else has the microphone now. */
  replaced(): void
}

/** A window whose page dictates, or a listener. */
export type SpeechTarget = AppWindow | SpeechListener

export interface SpeechSink extends SpeechListener {
  /** Hears once nobody listens there any more. Answers how to stop that. */
  whenGone(run: () => void): () => void
}

export function sinkFor(target: SpeechTarget): SpeechSink {
  if ('transcript' in target) {
    return {
      transcript: (line) => target.transcript(line),
      end: (info) => target.end(info),
      replaced: () => target.replaced(),
      whenGone: () => () => {},
    }
  }
  const send = (channel: string, value: object) => {
    if (target.alive()) target.page.send(channel, value)
  }
  return {
    transcript: (line) => send('speech:transcript', line),
    end: (info) => send('speech:end', info),
    // The page knows that it asked anew, or shows that the microphone is taken.
    replaced() {},
    whenGone(run) {
      const { page } = target
      const offs = [target.on('closed', run), page.on('gone', run), page.on('navigated', run)]
      return () => {
        for (const off of offs) off()
      }
    },
  }
}
