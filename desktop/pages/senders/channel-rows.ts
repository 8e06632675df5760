import type { Hub, Sender } from '../../../platform/hub.ts'
import type { Guard } from './local-origin.ts'

/** One question of pages: its channel, who may ask, and the answer. */
export interface Row {
  readonly channel: string
  readonly guard: Guard
  answer(from: Sender, ...values: unknown[]): unknown
}

export function answerRows(hub: Pick<Hub, 'answer'>, rows: readonly Row[]) {
  for (const { channel, guard, answer } of rows) hub.answer(channel, guard(channel, answer))
}

/** What pages ask of an area, by channel. */
export type AreaAnswers<Area> = Readonly<Record<string, (area: Area, ...values: unknown[]) => unknown>>

/** Answers what pages ask of an area. The first question loads it. */
export function answerArea<Area>(
  hub: Pick<Hub, 'answer'>,
  {
    guard,
    open,
    answers,
  }: { readonly guard: Guard; readonly open: () => Promise<Area>; readonly answers: AreaAnswers<Area> },
) {
  const rows = Object.entries(answers).map(([channel, answer]) => ({
    channel,
    guard,
    answer: async (_: Sender, ...values: unknown[]) => answer(await open(), ...values),
  }))
  answerRows(hub, rows)
}
