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
