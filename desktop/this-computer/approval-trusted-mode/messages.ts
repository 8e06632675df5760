import * as v from 'valibot'

const APPROVAL_MODES = ['ask', 'edits', 'auto', 'full', 'custom'] as const
type ApprovalMode = (typeof APPROVAL_MODES)[number]

export const requestIdForm = v.pipe(
  v.string(),
  v.regex(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/),
)
export const idForm = v.pipe(v.string(), v.regex(/^[A-Za-z0-9_-]{1,120}$/))
export const modeForm = v.picklist(APPROVAL_MODES)
const modelForm = v.looseObject({ instanceId: v.string(), model: v.string() })
const flagForm = v.boolean()

/** Modes in which a bot acts without asking: they hold only after the whole handshake. */
export const isElevated = (mode: unknown) => mode === 'full' || mode === 'custom'

/** What a change may say beside its bot and mode. It comes from a page, so nothing of it is certain. */
export interface ChangeOptions {
  /** The person has seen the warning about Auto on this computer. */
  readonly acknowledgeLocalAuto?: unknown
  readonly threadId?: unknown
  readonly modelSelection?: unknown
  readonly updateBotDefault?: unknown
  readonly threadOnly?: unknown
  readonly allThreads?: unknown
  readonly refreshPermissions?: unknown
}

export interface ApprovalChange {
  readonly type: 'approval-trusted-mode-set'
  readonly requestId: string
  readonly botId: string
  readonly mode: ApprovalMode
  readonly acknowledgeLocalAuto?: true
  readonly threadId?: string
  readonly threadOnly?: true
  readonly allThreads?: true
  readonly refreshPermissions?: true
  readonly modelSelection?: v.InferOutput<typeof modelForm>
  readonly updateBotDefault?: boolean
}

interface Asked extends ChangeOptions {
  readonly requestId: unknown
  readonly botId: unknown
  readonly mode: unknown
}

const given = (value: unknown) => value !== undefined

/** In this order; the first that doesn't hold names the error. */
const rules: readonly { readonly refusal: string; holds(asked: Asked): boolean }[] = [
  {
    refusal: 'invalid trusted approval-mode request id',
    holds: ({ requestId }) => v.is(requestIdForm, requestId),
  },
  { refusal: 'invalid bot id for trusted approval mode', holds: ({ botId }) => v.is(idForm, botId) },
  { refusal: 'invalid trusted approval mode', holds: ({ mode }) => v.is(modeForm, mode) },
  {
    refusal: 'invalid all-threads approval selection',
    holds: ({ allThreads, threadOnly, threadId, modelSelection, updateBotDefault, mode }) =>
      v.is(flagForm, allThreads) &&
      !(allThreads && (threadOnly || [threadId, modelSelection, updateBotDefault].some(given) || mode === 'custom')),
  },
  {
    refusal: 'invalid thread-only approval selection',
    holds: ({ threadOnly, threadId, modelSelection, updateBotDefault }) =>
      v.is(flagForm, threadOnly) &&
      !(threadOnly && (!given(threadId) || given(modelSelection) || given(updateBotDefault))),
  },
  {
    refusal: 'invalid local Auto acknowledgement',
    holds: ({ acknowledgeLocalAuto }) => v.is(flagForm, acknowledgeLocalAuto),
  },
  {
    refusal: 'invalid confirmed model switch',
    holds: ({ modelSelection, mode, updateBotDefault, threadId }) =>
      !given(modelSelection) ||
      (mode === 'ask' && v.is(modelForm, modelSelection) && v.is(flagForm, updateBotDefault) && given(threadId)),
  },
  {
    refusal: 'invalid thread for trusted approval mode',
    holds: ({ threadId, threadOnly, mode, modelSelection }) =>
      !given(threadId) ||
      (v.is(idForm, threadId) && (threadOnly === true || isElevated(mode) || given(modelSelection))),
  },
  {
    // It stays on one thread, so that a lost answer can never lower the bot's default.
    refusal: 'invalid permission refresh',
    holds: ({ refreshPermissions, threadOnly }) =>
      v.is(flagForm, refreshPermissions) && (!refreshPermissions || threadOnly === true),
  },
]

/** The message that asks the server for a change of mode. Fails for whatever is out of bounds. */
export function trustedApprovalModeRequest(
  requestId: unknown,
  botId: unknown,
  mode: unknown,
  options: ChangeOptions = {},
): ApprovalChange {
  const asked = {
    ...options,
    requestId,
    botId,
    mode,
    acknowledgeLocalAuto: options.acknowledgeLocalAuto ?? false,
    threadOnly: options.threadOnly ?? false,
    allThreads: options.allThreads ?? false,
    refreshPermissions: options.refreshPermissions ?? false,
  }
  const broken = rules.find(({ holds }) => !holds(asked))
  if (broken) throw new Error(broken.refusal)

  const { threadId, modelSelection, updateBotDefault } = asked
  return {
    type: 'approval-trusted-mode-set',
    requestId,
    botId,
    mode,
    ...(asked.acknowledgeLocalAuto === true && { acknowledgeLocalAuto: true }),
    ...(given(threadId) && { threadId }),
    ...(asked.threadOnly === true && { threadOnly: true }),
    ...(asked.allThreads === true && { allThreads: true }),
    ...(asked.refreshPermissions === true && { refreshPermissions: true }),
    ...(given(modelSelection) && { modelSelection, updateBotDefault }),
  } as ApprovalChange
}

/** Makes the message of one later step of the handshake that an elevated mode needs. */
export type HandshakeStep = (requestId: string, botId: string, mode: ApprovalMode) => object

const handshakeStep =
  (step: 'confirm' | 'activate' | 'finalize' | 'commit'): HandshakeStep =>
  (requestId, botId, mode) => {
    if (!v.is(requestIdForm, requestId)) throw new Error('invalid trusted approval-mode confirmation id')
    if (!v.is(idForm, botId)) throw new Error('invalid bot id for trusted approval-mode confirmation')
    if (!isElevated(mode)) throw new Error('only elevated approval modes require confirmation')
    return { type: `approval-trusted-mode-${step}`, requestId, botId, mode }
  }
export const trustedApprovalModeConfirmation = handshakeStep('confirm')
export const trustedApprovalModeActivation = handshakeStep('activate')
export const trustedApprovalModeFinalization = handshakeStep('finalize')
export const trustedApprovalModeCommit = handshakeStep('commit')
