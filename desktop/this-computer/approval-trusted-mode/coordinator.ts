import { randomUUID } from 'node:crypto'
import type { Child } from '../../../platform/children.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { isRecord } from '../../ground/forms.ts'
import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import {
  type ApprovalChange,
  type ChangeOptions,
  type HandshakeStep,
  isElevated,
  trustedApprovalModeActivation,
  trustedApprovalModeCommit,
  trustedApprovalModeConfirmation,
  trustedApprovalModeFinalization,
  trustedApprovalModeRequest,
} from './messages.ts'
import {
  type ApprovalBot,
  botOf,
  decodeTrustedApprovalModeResult,
  isModeEverywhere,
  modeOfThread,
  refusalText,
  withoutEnvelope,
} from './results.ts'

/** For the change and all steps after it together. */
export const APPROVAL_TIMEOUT_MS = 10_000

type Phase = 'setting' | 'confirming' | 'activating' | 'finalizing' | 'committing'

interface Pending {
  /** The only server whose answers count. */
  readonly child: Child
  readonly change: ApprovalChange
  readonly resolve: (bot: ApprovalBot) => void
  readonly reject: (error: Error) => void
  readonly stopTimer: () => void
  phase: Phase
  posted: boolean
  /** As the server accepted the change. */
  bot?: ApprovalBot
}

interface Step {
  readonly awaited: Phase
  readonly next: Phase
  readonly message: HandshakeStep
}

/** What each accepted step leads to, by the type of its answer. */
const steps = new Map<unknown, Step>([
  [
    'approval-trusted-mode-confirm-result',
    { awaited: 'confirming', next: 'activating', message: trustedApprovalModeActivation },
  ],
  [
    'approval-trusted-mode-activate-result',
    { awaited: 'activating', next: 'finalizing', message: trustedApprovalModeFinalization },
  ],
  [
    'approval-trusted-mode-finalize-result',
    { awaited: 'finalizing', next: 'committing', message: trustedApprovalModeCommit },
  ],
])

/**
 * Carries changes of bots' approval modes to the server, over the port that only this launch has. A bot is trusted only
 * once every step was accepted; where the outcome is in doubt, the trust is taken back before the change fails.
 */
export function createTrustedApprovalModeCoordinator({
  t,
  randomId = randomUUID,
  clock = realClock,
}: {
  readonly t: NativeText
  readonly randomId?: () => string
  readonly clock?: Clock
}) {
  const pending = new Map<string, Pending>()
  const usedRequestIds = new Set<string>()
  const latestRequestByBot = new Map<string, string>()

  return { name: 'trusted approval mode', request, receive, rejectProcess }

  /** Settles with the bot once the change holds; what it fails with is for the person. */
  async function request(
    child: Child,
    botId: unknown,
    mode: unknown,
    options: ChangeOptions = {},
  ): Promise<ApprovalBot> {
    if (!isRecord(options)) throw new Error('invalid trusted approval-mode options')
    const requestId = randomId()
    const change = trustedApprovalModeRequest(requestId, botId, mode, options)
    if (usedRequestIds.has(requestId)) throw new Error('Trusted approval-mode request id was reused')
    usedRequestIds.add(requestId)

    const { promise, resolve, reject } = Promise.withResolvers<ApprovalBot>()
    const stopTimer = clock.after(APPROVAL_TIMEOUT_MS, () =>
      failInDoubt(requestId, new Error('The embedded bot server did not answer the approval-mode request')),
    )
    const asked: Pending = { child, change, resolve, reject, stopTimer, phase: 'setting', posted: false }
    pending.set(requestId, asked)
    try {
      child.post(change)
    } catch (error) {
      settle(requestId)
      throw error
    }
    asked.posted = true
    latestRequestByBot.set(change.botId, requestId)
    return promise
  }

  function receive(child: Child, message: unknown): boolean {
    const answer = withoutEnvelope(message)
    if (!isRecord(answer)) return false
    const step = steps.get(answer.type)
    if (step) takeStep(child, answer, step)
    else if (answer.type === 'approval-trusted-mode-commit-result') takeCommit(child, answer)
    else if (answer.type === 'approval-trusted-mode-result') takeChange(child, answer)
    else return false
    return true
  }

  /** A server has ended: whatever it was asked fails, and nothing more is sent. */
  function rejectProcess(child: Child, reason = 'The embedded bot server stopped') {
    for (const [requestId, asked] of [...pending]) {
      if (asked.child === child) settle(requestId)?.reject(new Error(reason))
    }
  }

  function takeChange(child: Child, answer: Readonly<Record<string, unknown>>) {
    let result: ReturnType<typeof decodeTrustedApprovalModeResult>
    try {
      result = decodeTrustedApprovalModeResult(answer)
    } catch (error) {
      if (askedOf(child, answer.requestId)) failInDoubt(answer.requestId as string, error as Error)
      return
    }
    const asked = askedOf(child, result?.requestId, 'setting')
    if (!asked || !result) return
    const { requestId } = result
    if (!result.ok) {
      const { error, textKey } = result
      // Only the exact English sentence is known to mean the same.
      const words = textKey && error === englishText.t(textKey) ? t(textKey) : error
      return settle(requestId)?.reject(new Error(words))
    }

    const { bot } = result
    const { botId, mode } = asked.change
    if (bot.id !== botId || acceptedMode(bot, asked.change) !== mode) {
      return failInDoubt(requestId, new Error('Approval-mode result did not match the request'))
    }
    if (!isElevated(mode)) return settle(requestId)?.resolve(bot)
    asked.bot = bot
    goOn(asked, 'confirming', trustedApprovalModeConfirmation)
  }

  function takeStep(child: Child, { requestId, ok, error }: Readonly<Record<string, unknown>>, step: Step) {
    const asked = askedOf(child, requestId, step.awaited)
    if (!asked) return
    const { change } = asked
    if (typeof ok !== 'boolean') {
      return failInDoubt(change.requestId, new Error('invalid trusted approval-mode handshake result'))
    }
    if (!ok) {
      const words = refusalText(error, 'The approval mode handshake was refused')
      return settle(change.requestId)?.reject(new Error(words))
    }
    const sent = goOn(asked, step.next, step.message)
    const awaitsCommit = change.threadOnly || change.allThreads
    if (sent && step.next === 'committing' && !awaitsCommit && asked.bot) settle(change.requestId)?.resolve(asked.bot)
  }

  function takeCommit(child: Child, answer: Readonly<Record<string, unknown>>) {
    const asked = askedOf(child, answer.requestId, 'committing')
    if (!asked) return
    const { requestId, botId, mode, allThreads, threadId } = asked.change
    const bot = botOf(answer)
    const holds = bot?.id === botId && (allThreads ? isModeEverywhere(bot, mode) : modeOfThread(bot, threadId) === mode)
    if (holds) settle(requestId)?.resolve(bot)
    else failInDoubt(requestId, new Error('The thread approval change was not committed'))
  }

  /** Posts the next step; true when it went out. */
  function goOn(asked: Pending, phase: Phase, message: HandshakeStep) {
    const { requestId, botId, mode } = asked.change
    asked.phase = phase
    try {
      asked.child.post(message(requestId, botId, mode))
      return true
    } catch (error) {
      failInDoubt(requestId, error as Error)
      return false
    }
  }

  /** Takes back a trust that may have been given, unless the person has changed the bot since. Then the change fails. */
  function failInDoubt(requestId: string, error: Error) {
    const asked = settle(requestId)
    if (!asked) return
    const { botId, mode, allThreads, threadOnly, threadId } = asked.change
    if (!asked.posted || !isElevated(mode) || latestRequestByBot.get(botId) !== requestId) return asked.reject(error)
    const scope = allThreads ? { allThreads } : threadOnly ? { threadOnly, threadId } : {}
    request(asked.child, botId, 'ask', scope).then(
      () => asked.reject(error),
      ({ message }) =>
        asked.reject(new Error(`${error.message}; the pending ${mode} selection could not be cleared: ${message}`)),
    )
  }

  /** The open request of this id, when this very child was asked and it stands in that phase. */
  function askedOf(child: Child, requestId: unknown, phase?: Phase): Pending | undefined {
    const asked = pending.get(requestId as string)
    return asked?.child === child && (!phase || asked.phase === phase) ? asked : undefined
  }

  function settle(requestId: string): Pending | undefined {
    const asked = pending.get(requestId)
    pending.delete(requestId)
    asked?.stopTimer()
    return asked
  }
}

/** What the answer to a change says of the mode that was asked for. */
function acceptedMode(bot: ApprovalBot, { mode, threadOnly, threadId, modelSelection }: ApprovalChange): unknown {
  // The answer only prepares it: the commit tells of the thread.
  if (threadOnly && isElevated(mode)) return mode
  return threadOnly || modelSelection ? modeOfThread(bot, threadId) : bot.approvalMode
}
