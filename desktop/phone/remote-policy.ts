/** What the person's organization says of others reaching this computer. */
export interface RemotePolicy {
  /** False until its word was read for the first time. From then on, the last one holds. */
  readonly isKnown: boolean
  /** The organization that forbids it, by its name. */
  readonly forbiddenBy?: string | undefined
}

/** Not known counts as no. */
export const remotePolicyAllows = ({ isKnown, forbiddenBy }: RemotePolicy) => isKnown && forbiddenBy === undefined

/** Why nobody may reach this computer, in a sentence for the person; nothing where they may. */
export function remoteRefusal(policy: RemotePolicy): string | undefined {
  if (remotePolicyAllows(policy)) return undefined
  return policy.forbiddenBy === undefined
    ? 'Marlzelk can’t tell yet whether your organization allows remote access to this computer.'
    : `${policy.forbiddenBy} does not allow remote access to this computer.`
}
