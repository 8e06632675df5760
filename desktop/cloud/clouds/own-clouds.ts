interface Listed {
  readonly teamId: string | null
  readonly role: string
  readonly managed: boolean
}

/** Whether it is a Cloud of the person's own: no team's, and no server that has merely signed in with their account. */
export const ownCloud = (entry: Listed | undefined): boolean =>
  entry !== undefined && entry.teamId === null && entry.role === 'owner' && entry.managed

/** The person's own Clouds beside My Cloud. */
export const otherOwnClouds = <Entry extends Listed & { readonly primary: boolean }>(
  clouds: readonly Entry[] | undefined,
): Entry[] => (clouds ?? []).filter((entry) => ownCloud(entry) && !entry.primary)
