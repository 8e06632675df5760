import { sameCloud } from '../../cloud/clouds/same-cloud.ts'
import type { OneHomeJournal } from '../one-home/journal.ts'
import type { OneHomeCloud } from '../one-home/needs.ts'
import type { Phase } from '../one-home/phases.ts'

/**
 * Whether this computer shares the bots' work with My Cloud. "wait" settles nothing and changes nothing; "answers" does
 * neither, but the bots are here and answer whoever writes to them; "apart" is a computer that runs its bots while My Cloud
 * runs others, and can't be put to rest for it.
 */
export type Mirrors = 'yes' | 'no' | 'wait' | 'answers' | 'apart'

export interface MirrorFacts {
  /** Nobody is signed in, for certain: a sign-in that isn't restored yet is no sign-out. */
  readonly signedOut: boolean
  readonly cloud: Pick<OneHomeCloud, 'account' | 'origin' | 'verified' | 'ended' | 'stopped'> | null
  readonly journal: Pick<OneHomeJournal, 'phase' | 'cloud' | 'switchBack' | 'gone' | 'lives'> | null
  /** The person keeps the bots on this computer. */
  readonly keeps: boolean
  /** This computer mirrored into this Cloud and hasn't let go of it since. */
  readonly mirrors: boolean
  /** It did at some time, or all bots were on their way there; or it did with the account’s former one. */
  readonly mirrored: boolean
  /** This computer's own copy is the server that runs. */
  readonly ownCopy: boolean
  /** Where the mirror would sign in. */
  readonly origin: string | null
  /** Some of this computer's bots live on My Cloud by the person's choice. */
  readonly chosen: boolean
  /** Another account waits on this computer, or shared the bots before it left: they may not be this one’s. */
  readonly shared: boolean
  /** What the bots here do by themselves may run on a stranger's Cloud, and isn't off here yet. */
  readonly strangers: boolean
}

/** What each phase of the one move says by itself: the bots run here, the move decides, or they live elsewhere. */
const BY_PHASE: Readonly<Record<Phase, 'here' | 'wait' | 'no'>> = {
  copy: 'here',
  wait: 'here',
  back: 'here',
  freeze: 'wait',
  final: 'wait',
  check: 'wait',
  keeping: 'wait',
  switch: 'no',
  done: 'no',
  'home-again': 'no',
}

export function mirrorsHere(facts: MirrorFacts): Mirrors {
  const { signedOut, cloud, journal, keeps, mirrors, mirrored, ownCopy, origin, chosen, shared, strangers } = facts
  const phase = journal ? BY_PHASE[journal.phase] : 'here'
  const undecided = phase === 'here' && ownCopy ? 'answers' : 'wait'
  if (!cloud) return signedOut ? 'no' : undecided
  if (strangers) return 'wait'
  if (journal && journal.cloud.account !== cloud.account) return 'no'
  if (phase !== 'here') return phase
  // It may not be gone after all, which the move finds out.
  if (journal?.gone && !journal.lives && sameCloud(journal.cloud, cloud)) return 'wait'
  if (!keeps && !mirrors) return 'no'
  if (chosen) return 'apart'
  if (!cloud.verified) return undecided
  if (cloud.ended || cloud.stopped || !cloud.origin) return 'no'
  if (shared && !mirrored) return 'no'
  return cloud.origin !== origin || !ownCopy || journal?.switchBack ? undecided : 'yes'
}
