/** What the person's organization says of others reaching this computer. */
export interface RemotePolicy {
  /** False until its word was read for the first time. From then on, the last one holds. */
  readonly isKnown: boolean
  /** The organization that forbids it, by its name. */
  readonly forbiddenBy?: string | undefined
}

export const NO_ORGANIZATION: RemotePolicy = { isKnown: true }

/** Not known counts as no. */
export const remotePolicyAllows = ({ isKnown, forbiddenBy }: RemotePolicy) => isKnown && forbiddenBy === undefined
