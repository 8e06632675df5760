import * as v from 'valibot'
import { isRecord } from '../../ground/forms.ts'
import { idForm, modeForm, requestIdForm } from './messages.ts'

const botForm = v.looseObject({ id: idForm, approvalMode: modeForm })
const taskListForm = v.array(v.looseObject({}))

/** A bot as the server tells of it. Fields of no concern here travel along. */
export type ApprovalBot = v.InferOutput<typeof botForm>

/** The server's refusals that the desktop says in the person's language. */
const ERROR_KEYS = new Map([
  ['serverError.approval.allThreads', 'native.approval.allThreads'],
  ['serverError.approval.pending', 'native.approval.pending'],
  ['serverError.approval.provider', 'native.approval.provider'],
])

type ChangeResult =
  | { readonly requestId: string; readonly ok: true; readonly bot: ApprovalBot }
  | {
      readonly requestId: string
      readonly ok: false
      readonly error: string
      /** The text that says the same in the person's language, if there is one. */
      readonly textKey?: string
    }

/** A message by itself, also when it comes in its port's envelope. */
export const withoutEnvelope = (message: unknown) => (isRecord(message) ? (message.data ?? message) : message)

/** Reads the server's answer to a change: nothing for another message, an error for a malformed one. */
export function decodeTrustedApprovalModeResult(message: unknown): ChangeResult | null {
  const answer = withoutEnvelope(message)
  if (!isRecord(answer) || answer.type !== 'approval-trusted-mode-result') return null
  const { requestId, ok, bot, error, errorKey } = answer
  if (!v.is(requestIdForm, requestId)) throw new Error('invalid trusted approval-mode result id')
  if (typeof ok !== 'boolean') throw new Error('invalid trusted approval-mode result status')
  if (ok) {
    if (!v.is(botForm, bot)) throw new Error('invalid bot in trusted approval-mode result')
    return { requestId, ok, bot }
  }
  if (error !== undefined && typeof error !== 'string') {
    throw new Error('invalid trusted approval-mode result error')
  }
  const textKey = ERROR_KEYS.get(String(errorKey))
  return {
    requestId,
    ok,
    error: refusalText(error, 'The approval mode could not be enabled'),
    ...(textKey && { textKey }),
  }
}

/** The server's own words, within bounds. */
export const refusalText = (error: unknown, otherwise: string) =>
  ((typeof error === 'string' && error.trim()) || otherwise).slice(0, 300)

/** The bot of an answer that tells of one. */
export const botOf = ({ ok, bot }: Readonly<Record<string, unknown>>) =>
  ok === true && v.is(botForm, bot) ? bot : undefined

/** The mode of one of the bot's threads. Fails when the bot's tasks are no list of records. */
export const modeOfThread = (bot: ApprovalBot, threadId: string | undefined) =>
  tasksOf(bot).find((task) => task.threadId === threadId)?.approvalMode

/** Whether the bot's default and each of its threads have this mode. */
export const isModeEverywhere = (bot: ApprovalBot, mode: string) =>
  bot.approvalMode === mode && Array.isArray(bot.tasks) && tasksOf(bot).every((task) => task.approvalMode === mode)

const tasksOf = ({ tasks }: ApprovalBot): Readonly<Record<string, unknown>>[] => v.parse(taskListForm, tasks ?? [])
