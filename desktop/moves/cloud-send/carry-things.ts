import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { createCarriers } from './carriers/carriers.ts'
import { aboutKind, type SendKind, type SendSummary } from './kinds.ts'
import { emptyResult, type SendResult } from './outcome.ts'
import type { Pass } from './pass.ts'
import { runPass } from './send-pass.ts'
import type { SendRecord } from './send-record.ts'
import { type AskSource, createSource } from './source.ts'

/** Bots with what belongs to them. Keys, sign-ins and a place's own settings are none of it. */
export const THINGS: ReadonlySet<SendKind> = new Set<SendKind>([
  ...(['bot', 'skill', 'library-skill', 'imported-skill'] as const),
  ...(['routine', 'call', 'webhook', 'app-event'] as const),
])

/** Takes these things alone from one place to another, whatever is there of them. */
export async function carryThings({
  things,
  isNew,
  ask,
  session,
  record,
  chats = async () => {},
  t,
}: {
  readonly things: SendSummary
  /** Whether what a bot remembers and keeps in its folder goes along, as with one that comes there just now. */
  readonly isNew: (bot: string) => boolean
  readonly ask: AskSource
  readonly session: OwnerSession
  readonly record: SendRecord
  /** Between the bots and their automations. */
  readonly chats?: () => Promise<void>
  readonly t: NativeText
}): Promise<SendResult> {
  const result = emptyResult(true)
  const nothing = async () => {}
  const all = createCarriers()
  const ofNewBots = (work: (pass: Pass) => Promise<void>) => (pass: Pass) =>
    work({ ...pass, movedBots: async () => (await pass.movedBots()).filter(({ id }) => isNew(id)) })
  const carriers = {
    ...all,
    connections: async () => null,
    memory: ofNewBots(all.memory),
    files: ofNewBots(all.files),
    chats,
  }
  // One pass takes no automation of a bot that it makes.
  const passes = [
    { isLast: false, carriers },
    { isLast: true, carriers: { ...carriers, memory: nothing, chats: nothing } },
  ]
  for (const { isLast, carriers } of passes) {
    const items = new Map([...things.items].filter(([, { kind }]) => Boolean(aboutKind(kind).automation) === isLast))
    await runPass({
      source: createSource({ ask, secret: () => Promise.reject(new Error('Keys stay where they are.')) }),
      session,
      carriers,
      record: () => record,
      here: { ...things, items },
      result,
      keys: null,
      force: [...items.keys()],
      move: true,
      final: true,
      some: false,
      files: !isLast,
      whole: true,
      t,
      meet: nothing,
      progress() {},
      chatsBegin() {},
    })
  }
  return result
}
