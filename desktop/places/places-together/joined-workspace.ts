import type { BotHome } from './listed-bots.ts'

/**
 * The one workspace of this computer's own whose bots stand beside My Cloud's, by a key that changes when another runs.
 * There is none while this computer is the home of the bots, and My Cloud holds only their conversations.
 */
export function togetherComputer({
  cloudHome,
  ownHome,
  frozen,
  profile,
}: {
  /** The person's bots live in My Cloud. */
  cloudHome: boolean
  /** They live on a server of the person's own. */
  ownHome: boolean
  /** They left this computer's usual folder, which the app may know before it knows where to. */
  frozen: boolean
  /** The workspace that runs now; none for that folder, or for one that holds nothing of the person's. */
  profile: string | undefined
}): string | undefined {
  return !ownHome && (cloudHome || frozen) && profile ? PROFILE + profile : undefined
}

const PROFILE = 'profile:'

/** Where the person's home is, by that key. */
export const homeOf = (joined: string | undefined): BotHome => (joined?.startsWith(PROFILE) ? 'cloud' : 'computer')
