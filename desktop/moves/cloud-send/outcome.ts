import type { CloudAnswer } from '../../cloud/sessions/owner-session.ts'
import { isSilence } from '../../cloud/sessions/unanswered.ts'
import { isRecord } from '../../ground/forms.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { SendKind } from './kinds.ts'

export interface SendFailure {
  readonly key: string
  readonly kind: SendKind | 'chats' | 'connection' | 'memory' | 'files'
  readonly label: string
  /** One sentence for the person. */
  readonly error: string
  /** Trying again can't help. */
  readonly final?: true
}

type SendNote =
  | { readonly kind: 'model' | 'settings' | 'memory'; readonly bot: string }
  | { readonly kind: 'narrowed'; readonly login: string }
  | { readonly kind: 'held'; readonly connection: string }
  | { readonly kind: 'stayed'; readonly connection: string; readonly needs?: string }

/** What one send got across. Its carriers fill it as they go. */
export interface SendResult {
  bots: string[]
  updatedBots: string[]
  skills: number
  logins: number
  secrets?: number
  onePassword: boolean
  settings: string[]
  connections: number
  /** `waits`: a bot is answering in some of those that are left. */
  chats: { conversations: number; messages: number; left: number; waits?: true } | null
  failed: SendFailure[]
  notes: SendNote[]
  /** Automations and skills that only a move carries. */
  moved?: number
  memory?: number
  files?: { sent: number; kept: number }
  conversationSettings?: number
  /** By a pass that keeps a Cloud in step. */
  archived?: number
  switched?: number
}

/** Before anything went. */
export const emptyResult = (move = false): SendResult => ({
  bots: [],
  updatedBots: [],
  skills: 0,
  logins: 0,
  onePassword: false,
  settings: [],
  connections: 0,
  chats: null,
  failed: [],
  notes: [],
  ...(move && { moved: 0, memory: 0, files: { sent: 0, kept: 0 }, conversationSettings: 0 }),
})

export interface SendOutcome {
  readonly at: number
  readonly reason: string
  readonly result: SendResult
  /** Why all of it was cut off. */
  readonly error?: string
}

type SendErrorCode =
  'invalid' | 'local' | 'session' | 'outdated' | 'unreachable' | 'refused' | 'gone' | 'no_bot' | 'no_cloud'

interface ErrorFacts extends ErrorOptions {
  readonly final?: boolean
  readonly status?: number
  /** False when somebody in between spoke, and not the Cloud. */
  readonly own?: boolean
  /** The Cloud has no room for anything more. */
  readonly full?: boolean
  /** Some of a check's work got done before nothing answered. */
  readonly progressed?: boolean
  /** The Cloud's own text, which a page may say in the person's language. */
  readonly errorKey?: string
  readonly errorParams?: Readonly<Record<string, string | number>>
}

/** A send that could not go on, in one sentence for the person. */
export class CloudSendError extends Error {
  readonly code: SendErrorCode
  declare readonly final?: boolean
  declare readonly status?: number
  declare readonly own?: boolean
  declare readonly full?: boolean
  declare readonly progressed?: boolean
  declare readonly errorKey?: string
  declare readonly errorParams?: Readonly<Record<string, string | number>>

  constructor(code: SendErrorCode, message: string, { cause, ...facts }: ErrorFacts = {}) {
    super(message, cause === undefined ? undefined : { cause })
    this.name = 'CloudSendError'
    this.code = code
    Object.assign(this, facts)
  }
}

const SENTENCE_MAX = 300
const NOT_LET = 'My Cloud did not let this app make the change. Open My Cloud in this app once, then try again.'

/** Text from elsewhere as one sentence; nothing when there is none. */
export function sentence(text: unknown): string | undefined {
  return (typeof text === 'string' && text.trim().replace(/\s+/g, ' ').slice(0, SENTENCE_MAX)) || undefined
}

/** A refusal that names a text of the app's own, with its English. */
function namedRefusal({ status, body }: CloudAnswer) {
  if (status !== 401 && status !== 403) return undefined
  const { error, errorKey, errorParams } = said(body)
  const message = sentence(error)
  // Any other key would let a server show whatever text of the app it likes.
  if (!message || typeof errorKey !== 'string' || !/^serverError\.(?!auth\.)/.test(errorKey)) return undefined
  const params = Object.entries(said(errorParams)).filter(
    (entry): entry is [string, string | number] => typeof entry[1] === 'string' || typeof entry[1] === 'number',
  )
  return { message, errorKey, errorParams: Object.fromEntries(params) }
}

/** A refused write in one sentence. */
export function refusal(answer: CloudAnswer, fallback: string): string {
  if (answer.own && (answer.status === 401 || answer.status === 403)) return namedRefusal(answer)?.message ?? NOT_LET
  const message = sentence(said(answer.body).error)
  if (!message) return fallback
  return answer.status === 409 && /limited to \d+ bots/.test(message) ? message : `My Cloud said: ${message}`
}

export function refusedError(code: SendErrorCode, answer: CloudAnswer, fallback: string, facts: ErrorFacts = {}) {
  const { errorKey, errorParams } = namedRefusal(answer) ?? {}
  return new CloudSendError(code, refusal(answer, fallback), {
    ...(errorKey && { errorKey, errorParams }),
    ...facts,
  })
}

/** A reading that gave nothing to go by. A server that failed counts as one that didn't answer. */
export const unusable = (answer: CloudAnswer, fallback = 'My Cloud did not answer. Try again.') =>
  refusedError('unreachable', answer, fallback, {
    ...(answer.status >= 500 && { status: answer.status }),
    ...(!answer.own && { own: false }),
  })

/** One thing that didn't go, as the person hears of it. */
export function failureOf(
  what: Pick<SendFailure, 'key' | 'kind' | 'label'>,
  error: unknown,
  fallback: string,
): SendFailure {
  const final = error instanceof CloudSendError && error.final
  // How a connection broke says nothing to a person.
  const words = isSilence(error) ? 'My Cloud did not answer. Try again.' : sentence(reasonOf(error))
  return { ...what, error: words ?? fallback, ...(final && { final }) }
}

/** Whether the Cloud itself refused it for good. The page of a proxy never means that. */
export const isFinal = ({ status, own, body }: CloudAnswer) =>
  own && (status === 400 || status === 403 || said(body).final === true)

/** Whether a refusal may pass by the next send. Somebody in between refuses nothing for good. */
export const mayPass = ({ status, own }: CloudAnswer) => !own || status === 408 || status === 429 || status >= 500

const said = (body: unknown) => (isRecord(body) ? body : {})
