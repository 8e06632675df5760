import { type Clock, isWithin } from '../../ground/clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { fixableHere } from '../computer-control/screen/screen-words.ts'
import type { AskAnswer, ComputerAsk } from './computer-ask.ts'

const QUIET_AFTER_NOT_NOW_MS = 30 * 60_000

/** Nothing when the person wasn't asked, or has answered elsewhere. */
export type AskPerson = (
  place: RemoteEntry,
  ask: ComputerAsk,
  signal: AbortSignal,
) => Promise<'turn-on' | 'not-now' | undefined>
export type TurnedOn = { readonly ok: boolean; readonly reason?: string | undefined } | { readonly declined: true }

/** What bots of the person's Clouds ask for: each comes up once, and what the person said goes back to its Cloud. */
export function createOpenAsks({
  askPerson,
  turnOn,
  isPaused,
  answered,
  clock,
  log,
}: {
  readonly askPerson: AskPerson
  turnOn(place: RemoteEntry, ask: ComputerAsk): Promise<TurnedOn>
  isPaused(): boolean
  /** An answer waits to go to a Cloud. */
  answered(place: string): void
  readonly clock: Clock
  log(line: string): void
}) {
  /** Taps that were heeded, by ask. One that was allowed in the app's own box has at least none. */
  const heeded = new Map<string, number>()
  const boxes = new Map<string, { readonly place: string; readonly id: string; close(): void }>()
  /** Places about which a box is open. */
  const asking = new Set<string>()
  const refusedAt = new Map<string, number>()
  const answers = new Map<string, readonly AskAnswer[]>()
  const met = new Set<string>()
  const waiting = (place: string) => answers.get(place) ?? []

  function answer({ id }: RemoteEntry, given: AskAnswer) {
    answers.set(id, [...waiting(id).filter((other) => other.id !== given.id), given])
    answered(id)
  }

  /** What was asked there may come up again later. */
  function closeBoxes(isOver: (box: { readonly place: string; readonly id: string }) => boolean) {
    for (const [key, box] of boxes) {
      if (!isOver(box)) continue
      box.close()
      boxes.delete(key)
    }
  }

  async function act(place: RemoteEntry, ask: ComputerAsk) {
    const { id } = ask
    const done = await turnOn(place, ask).catch((error): TurnedOn => {
      log(`turning on for ${place.name}: ${reasonOf(error)}`)
      return { ok: false }
    })
    if ('declined' in done) answer(place, { id, outcome: 'declined' })
    else if (!done.ok) answer(place, { id, outcome: 'failed', ...(done.reason && { reason: done.reason }) })
  }

  async function askOnce(place: RemoteEntry, ask: ComputerAsk, key: string) {
    const closing = new AbortController()
    boxes.set(key, { place: place.id, id: ask.id, close: () => closing.abort() })
    asking.add(place.id)
    const said = await askPerson(place, ask, closing.signal)
      .catch((error) => log(`asking about ${place.name}: ${reasonOf(error)}`))
      .finally(() => asking.delete(place.id))
    if (!said || closing.signal.aborted) return
    if (said === 'not-now') {
      refusedAt.set(needOf(place, ask), clock.now())
      return answer(place, { id: ask.id, outcome: 'declined' })
    }
    heeded.set(key, Math.max(ask.turnOn, heeded.get(key) ?? 0))
    answer(place, { id: ask.id, outcome: 'turning-on' })
    await act(place, ask)
  }

  return {
    /** What a Cloud is still to hear. */
    waiting,
    /** It has heard these. */
    sent(place: string, heard: readonly AskAnswer[]) {
      answers.set(
        place,
        waiting(place).filter((one) => !heard.includes(one)),
      )
    },
    /** All that a Cloud's bots ask for now. */
    heard(place: RemoteEntry, asks: readonly ComputerAsk[]) {
      const isFirst = !met.has(place.id)
      met.add(place.id)
      const open = new Map(asks.map((ask) => [ask.id, ask]))
      closeBoxes(({ place: about, id }) => about === place.id && open.get(id)?.state !== 'asking')
      for (const ask of open.values()) {
        const key = JSON.stringify([place.id, ask.id])
        const taps = heeded.get(key)
        if (ask.turnOn > (taps ?? 0)) {
          heeded.set(key, ask.turnOn)
          boxes.get(key)?.close()
          // It may be a tap of last week, and no such thing ends a pause.
          if (isFirst && isPaused()) answer(place, { id: ask.id, outcome: 'failed', reason: 'paused' })
          else void act(place, ask)
          continue
        }
        const isNews = ask.state === 'asking' && taps === undefined && !boxes.has(key)
        const refused = refusedAt.get(needOf(place, ask)) ?? Number.NEGATIVE_INFINITY
        const isQuiet = asking.has(place.id) || isWithin(QUIET_AFTER_NOT_NOW_MS, refused, clock.now())
        if (isNews && !isQuiet && fixableHere(ask.reason)) void askOnce(place, ask, key)
      }
    },
    /** Its Cloud isn't asked any more. */
    leave: ({ id }: RemoteEntry) => closeBoxes(({ place }) => place === id),
  }
}
export type OpenAsks = ReturnType<typeof createOpenAsks>

const needOf = (place: RemoteEntry, { need }: ComputerAsk) => JSON.stringify([place.id, need])
