import { randomUUID } from 'node:crypto'
import type { Hub } from '../../../platform/hub.ts'
import type { Page } from '../../../platform/pages.ts'
import type { Clock } from '../../ground/clock.ts'
import { isRecord } from '../../ground/forms.ts'
import { readPages } from './forms.ts'
import { refusal } from './refusals.ts'

const ANSWER_MS = 10_000

/** Asks this computer's page for what it keeps by itself, which goes with a backup. */
export function createAskPage({
  hub,
  page,
  clock,
}: {
  readonly hub: Hub
  /** This computer's own page, while the window shows it. */
  readonly page: () => Page | undefined
  readonly clock: Clock
}) {
  let asked: ((page: Page, answer: Readonly<Record<string, unknown>>) => void) | undefined
  hub.hear('company-backups:client-state', ({ page, frame }, answer) => {
    // A frame in that page could be anybody's.
    if (frame?.main && isRecord(answer)) asked?.(page, answer)
  })

  /** Fails where it can't be had now, and is empty without a page. `holds` says whether it would still be for the backup that it was asked for. */
  return async (signal: AbortSignal, holds: () => boolean): Promise<object> => {
    const there = page()
    if (asked || signal.aborted) throw refusal('busy')
    // Whoever has closed the window has their bots backed up all the same.
    if (!there) return {}
    const requestId = randomUUID()
    const origin = URL.parse(there.url())?.origin
    const answered = Promise.withResolvers<object>()
    const giveUp = () => answered.reject(refusal('busy'))
    const late = clock.after(ANSWER_MS, giveUp)
    signal.addEventListener('abort', giveUp, { once: true })
    asked = (from, answer) => {
      if (from !== there || answer.requestId !== requestId) return
      const isSame = page() === there && URL.parse(there.url())?.origin === origin && holds()
      const kept = isSame && answer.unavailable !== true && readPages(answer.clientState)
      if (kept) answered.resolve(kept)
      else giveUp()
    }
    try {
      there.send('company-backups:collect-client-state', { requestId })
      return await answered.promise
    } finally {
      asked = undefined
      late()
      signal.removeEventListener('abort', giveUp)
    }
  }
}
export type AskPage = ReturnType<typeof createAskPage>
