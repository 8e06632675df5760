import { createTurns } from '../../ground/turns.ts'

/** The person's keys and this installation's tokens, by name. Its values are what JSON carries. */
export type CredentialDocument = Record<string, unknown>

/** Gets a copy of its own, which it may change, and gives the document that should follow. */
type Derive = (document: CredentialDocument) => CredentialDocument | Promise<CredentialDocument>

/**
 * One change. `afterPersist` runs once the new document lies on the disk, and the change counts only when it succeeds;
 * what it answers, if anything, is the answer.
 */
export type UpdateCredentials = <Answer = never>(
  derive: Derive,
  afterPersist?: (document: CredentialDocument) => Promise<Answer>,
) => Promise<NonNullable<Answer> | CredentialDocument>

export interface SecureCredentialState {
  /** The document as last committed; nobody shares it. */
  read(): CredentialDocument
  readonly update: UpdateCredentials
  /** Once every change that has begun is in the file for good, or has failed. A quit waits for it. */
  settled(): Promise<unknown>
}

/**
 * The one writer of the credential document. Changes run one after another, each from what the last one committed.
 * `persist` lets a new document take the old one's place on the disk only once `confirm` has succeeded.
 */
export function createSecureCredentialState(
  initialCredentials: CredentialDocument,
  persist: (document: CredentialDocument, confirm: () => Promise<void>) => Promise<void>,
): SecureCredentialState {
  let committed = copyDocument(initialCredentials)
  const { inTurn, idle } = createTurns()

  const update: UpdateCredentials = <Answer>(
    derive: Derive,
    afterPersist?: (document: CredentialDocument) => Promise<Answer>,
  ) =>
    inTurn(async () => {
      const before = committed
      const next = copyDocument(await derive(copyDocument(before)))
      let answer: Answer | undefined
      try {
        await persist(copyDocument(next), async () => {
          answer = await afterPersist?.(copyDocument(next))
          // A server that starts from here on must know what the running one has accepted.
          committed = next
        })
      } catch (error) {
        committed = before
        throw error
      }
      return answer ?? copyDocument(next)
    })

  return { read: () => copyDocument(committed), update, settled: idle }
}

/** A copy exactly as the file would give it back. */
function copyDocument(document: CredentialDocument): CredentialDocument {
  if (!isPlainRecord(document)) throw new Error('Secure credentials must be a plain record')
  if (Object.getOwnPropertySymbols(document).length > 0) throw new Error('Secure credential keys must be strings')
  const entries = Object.entries(JSON.parse(JSON.stringify(document)))
  return Object.fromEntries(entries.filter(([name]) => name !== '__proto__'))
}

function isPlainRecord(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}
