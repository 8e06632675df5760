import type { LocalProfiles } from './local-profiles.ts'

/** The id of a workspace's circle on the rail. */
export const profilePlace = (id: string) => `profile:${id}`

/** This computer's workspaces in the menu of places, where choosing one is a click like one on the rail. */
export const switcherWorkspaces = ({
  profiles,
  swapsSettled,
  onThisComputer,
  ask,
}: {
  profiles: Pick<LocalProfiles, 'places' | 'open' | 'creatable'>
  swapsSettled: () => Promise<void>
  /** This computer is the window's place. */
  onThisComputer: () => boolean
  ask: (id: string, open: (stale: () => boolean) => Promise<boolean>) => Promise<boolean>
}) => {
  /** The work of one click. False only when it can't open: a place chosen meanwhile is no failure. */
  async function openNow(id: string, stale: () => boolean): Promise<boolean> {
    await swapsSettled()
    return stale() || (await profiles.open(id, stale)) !== false
  }
  return {
    offered: () =>
      profiles.places({ activeLocal: onThisComputer() }).map(({ id, name, active = false }) => ({
        id,
        active,
        ...(name !== null && { name }),
      })),
    openNow,
    open: (id: string) => ask(profilePlace(id), (stale) => openNow(id, stale)),
    canMake: profiles.creatable,
  }
}
