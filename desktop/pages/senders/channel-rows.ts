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

/** Answers what pages ask of an area, on channels such as `name:state`. The first question loads the area. */
export function answerArea<Area>(
  hub: Pick<Hub, 'answer'>,
  {
    name,
    guard,
    open,
    answers,
  }: {
    readonly name: string
    readonly guard: Guard
    readonly open: () => Promise<Area>
    readonly answers: Readonly<Record<string, (area: Area, ...values: unknown[]) => unknown>>
  },
) {
  const rows = Object.entries(answers).map(([end, answer]) => ({
    channel: `${name}:${end}`,
    guard,
    answer: async (_: Sender, ...values: unknown[]) => answer(await open(), ...values),
  }))
  answerRows(hub, rows)
}
