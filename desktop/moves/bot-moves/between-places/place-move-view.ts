import type { NativeText } from '../../../ground/words/native-text.ts'
import type { Progress } from '../../cloud-send/snapshot.ts'
import type { MovePhase } from '../move-record.ts'
import { comesHere, farWords, isDecided, type PlaceMove, wordsOf } from './place-move.ts'
import { sayRefusal } from './refusals.ts'

type State = 'done' | 'cancelling' | 'finishing' | 'refused' | 'failed' | 'waiting' | 'moving'

/** One move as this computer's page draws it. */
export interface PlaceMoveView {
  readonly bot: { readonly id: string; readonly name: string }
  readonly to: { readonly key: string; readonly name: string }
  /** For a bot that comes to this computer. */
  readonly from?: { readonly key: string; readonly name: string }
  readonly state: State
  readonly step: MovePhase
  /** Whether it can be called off. */
  readonly cancel: boolean
  readonly progress?: Progress
  /** What happened, and what to do. */
  readonly error?: string
  readonly code?: string
  /** What was answered, to copy. */
  readonly detail?: string
  readonly offHere?: PlaceMove['offHere']
}

export function viewOf(
  move: PlaceMove,
  {
    isInReach,
    progress,
    now,
    t,
  }: {
    readonly isInReach: boolean
    readonly progress: Progress | undefined
    readonly now: number
    readonly t: NativeText
  },
): PlaceMoveView {
  const { bot, team, to, from, phase, cancelled, stopped, failing, waits, offHere } = move
  const here = comesHere(move)
  const state = stateOf()
  const code = waits === undefined ? move.code : undefined
  const error = errorOf()
  const detail = state !== 'refused' && move.error !== error ? move.error : undefined

  return {
    bot: { id: bot.id, name: bot.name },
    to: { key: to.key, name: team.name },
    ...(here && { from: { key: from.key, name: from.name } }),
    state,
    step: phase,
    cancel: phase !== 'done' && !isDecided(move) && !cancelled,
    ...(state === 'moving' && progress && { progress }),
    ...(error && { error, ...(code && { code }), ...(detail && { detail }) }),
    ...(state === 'done' && offHere && { offHere }),
  }

  function stateOf(): State {
    if (phase === 'done') return 'done'
    if (isDecided(move)) return 'finishing'
    if (cancelled) return 'cancelling'
    if (stopped) return 'refused'
    if (failing) return 'failed'
    return isInReach && waits === undefined ? 'moving' : 'waiting'
  }

  function errorOf() {
    const away = () => t('native.placeMove.unreachable', farWords(move))
    const stays = () => t(here ? 'native.placeMove.back.failed' : 'native.placeMove.failed', wordsOf(move))
    if (state === 'waiting') return (isInReach && waits) || away()
    if (state === 'finishing') return (move.retryAt ?? 0) > now || !isInReach ? away() : undefined
    if (state === 'refused') return sayRefusal(code, move.params ?? {}, t) ?? move.error ?? stays()
    if (state !== 'failed') return undefined
    if (code === 'signed_out') return t('native.placeMove.signedOut', farWords(move))
    return code === 'unreachable' ? away() : stays()
  }
}
