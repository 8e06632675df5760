import { randomUUID } from 'node:crypto'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Speech, SpeechWishes } from '../speech/speech.ts'
import type { SpeechEnd, SpeechListener } from '../speech/speech-target.ts'
import type { TalkUpdate } from './reply-tracker.ts'
import { type TalkChat, type TalkOutcome, type TalkServer, TalkServerError } from './talk-server.ts'
import { SERVER_PROBLEMS, SPEECH_PROBLEMS, TALK_TIMES, type TalkState, type TalkView } from './talk-view.ts'

/** From a press of the key until its box is gone. */
interface Ask {
  state: TalkState
  words: string
  reply: string
  chat?: TalkChat
  /** What comes next by itself. Each state has at most one such thing. */
  callOff?: () => void
  readonly listener: SpeechListener
  /** Ends what the server is asked. */
  readonly server: AbortController
}

const UNDER_WAY: readonly TalkState[] = ['listening', 'sending', 'thinking']

/**
 * Takes one ask at a time from the press of a key to the bot's reply. Whatever answers late, be it speech, the server or a
 * clock, counts only while its own ask is still the current one.
 */
export function createTalkSession({
  speech,
  server,
  panel,
  voiceInUse,
  held,
  openChat,
  newSendId = randomUUID,
  clock = realClock,
}: {
  speech: Pick<Speech, 'start' | 'stop' | 'finish'>
  server: Pick<TalkServer, 'prepare' | 'ask'>
  /** The box. Nothing that goes wrong there ends an ask. */
  panel: { render(view: TalkView): void; close(): void; hovered(): Promise<boolean> }
  /** Whether a page has the microphone. */
  voiceInUse: () => boolean
  /** The keys that the person holds while they speak. */
  held: () => SpeechWishes['finishOnRelease']
  /** Brings the app forward, on this chat if there is one. */
  openChat: (chat?: TalkChat) => void
  newSendId?: () => string
  clock?: Clock
}) {
  let current: Ask | undefined
  const isLive = (ask: Ask) => ask === current && !ask.server.signal.aborted
  const isUnderWay = () => current !== undefined && UNDER_WAY.includes(current.state)

  return {
    press() {
      if (isUnderWay()) return
      leave()
      if (voiceInUse()) notice(begin(), 'native.talk.voiceBusy')
      else listen(begin())
    },
    /** The person clicked the box. */
    open() {
      if (!current) return
      const { state, chat } = current
      leave()
      openChat(state === 'listening' ? undefined : chat)
    },
    /** Ends the ask, if there is one. */
    leave,
    busy: isUnderWay,
  }

  function begin(): Ask {
    const ask: Ask = {
      state: 'listening',
      words: '',
      reply: '',
      server: new AbortController(),
      listener: {
        transcript({ text }) {
          if (!isListening(ask) || typeof text !== 'string') return
          ask.words = text
          show(ask, 'listening')
        },
        end(info) {
          if (isListening(ask)) heard(ask, info)
        },
        replaced() {
          if (isListening(ask)) close(ask)
        },
      },
    }
    current = ask
    return ask
  }

  function isListening(ask: Ask): boolean {
    return ask === current && ask.state === 'listening'
  }

  function listen(ask: Ask) {
    show(ask, 'listening')
    // While the person speaks, their chat is looked up.
    server.prepare().then(
      (chat) => {
        ask.chat = chat
        if (isLive(ask) && ask.state === 'sending') void send(ask, chat)
      },
      (error) => {
        if (isListening(ask)) speech.stop(ask.listener)
        else if (!isLive(ask) || ask.state !== 'sending') return
        failed(ask, error)
      },
    )
    next(ask, TALK_TIMES.longestListeningMs, () => speech.finish(ask.listener))
    try {
      speech.start(ask.listener, { finishOnRelease: held() })
    } catch {
      if (!isListening(ask)) return
      speech.stop(ask.listener)
      notice(ask, 'native.talk.unavailable')
    }
  }

  function heard(ask: Ask, { reason }: SpeechEnd) {
    const problem = Object.hasOwn(SPEECH_PROBLEMS, reason) && SPEECH_PROBLEMS[reason]
    if (problem) return notice(ask, problem)
    if (!ask.words.trim()) return close(ask)
    show(ask, 'sending')
    next(ask, TALK_TIMES.longestAnswerMs, () => stillWorking(ask))
    if (ask.chat) void send(ask, ask.chat)
  }

  async function send(ask: Ask, chat: TalkChat) {
    try {
      const outcome = await server.ask({
        chat,
        text: ask.words,
        sendId: newSendId(),
        signal: ask.server.signal,
        onUpdate: (update) => isLive(ask) && follow(ask, update),
      })
      if (isLive(ask)) answered(ask, outcome)
    } catch (error) {
      if (isLive(ask)) failed(ask, error)
    }
  }

  function follow(ask: Ask, update: TalkUpdate) {
    if ('text' in update) ask.reply = update.text
    if (update.kind === 'thinking' || update.kind === 'reply') show(ask, update.kind)
  }

  function answered(ask: Ask, outcome: TalkOutcome) {
    if (outcome === 'failed') return notice(ask, 'native.talk.failed', TALK_TIMES.replyMs)
    show(ask, outcome === 'done' ? 'reply' : 'needs-you')
    hideAfter(ask, TALK_TIMES.replyMs)
  }

  function failed(ask: Ask, error: unknown) {
    const code = error instanceof TalkServerError ? error.code : 'refused'
    if (code === 'lost') return stillWorking(ask)
    const problem = SERVER_PROBLEMS[code]
    if (problem) notice(ask, problem)
    else notice(ask, 'native.talk.failed', TALK_TIMES.replyMs)
  }

  /** The answer comes in the chat. */
  function stillWorking(ask: Ask) {
    ask.server.abort()
    show(ask, 'still-working')
    hideAfter(ask, TALK_TIMES.replyMs)
  }

  function notice(ask: Ask, notice: string, ms = TALK_TIMES.noticeMs) {
    ask.state = 'error'
    quietly(() => panel.render({ state: 'error', notice }))
    hideAfter(ask, ms)
  }

  function show(ask: Ask, state: Exclude<TalkState, 'error'>) {
    ask.state = state
    quietly(() => panel.render({ state, text: UNDER_WAY.includes(state) ? ask.words : ask.reply }))
  }

  function hideAfter(ask: Ask, ms: number) {
    next(ask, ms, async () => {
      const isRead = await panel.hovered().catch(() => false)
      if (ask !== current) return
      if (isRead) hideAfter(ask, TALK_TIMES.hoverMs)
      else close(ask)
    })
  }

  function next(ask: Ask, ms: number, run: () => void) {
    ask.callOff?.()
    ask.callOff = clock.after(ms, run)
  }

  function leave() {
    const ask = current
    if (!ask) return
    try {
      if (ask.state === 'listening') speech.stop(ask.listener)
    } finally {
      close(ask)
    }
  }

  function close(ask: Ask) {
    current = undefined
    ask.callOff?.()
    ask.server.abort()
    quietly(panel.close)
  }
}

function quietly(run: () => void) {
  try {
    run()
  } catch {
    // The person still has their answer in the chat.
  }
}
