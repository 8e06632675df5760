import type { Hub, Sender } from '../../../platform/hub.ts'
import { otherPlaces } from '../../ground/saved-places/environments.ts'
import { isLocalSender } from '../../pages/senders/local-origin.ts'
import type { PageClasses } from '../../pages/senders/page-classes.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import { workspaceSummary } from '../environments/workspace-summary.ts'

/** A workspace of this computer's own that runs instead of its usual folder: one that the person made, or the clean one. */
export type OwnWorkspace =
  { readonly kind: 'profile'; readonly id: string; readonly name?: string | undefined } | { readonly kind: 'clean' }

/** Whether My Cloud is home and there is nowhere else to go. */
export const createHomeAlone =
  ({
    places,
    cloudHome,
    workspaces,
  }: {
    places: Pick<SavedPlaces, 'current'>
    cloudHome: () => string | undefined
    /** This computer's own that can be opened, with another place on screen. */
    workspaces: () => readonly unknown[]
  }) =>
  (): boolean => {
    const home = cloudHome()
    return home !== undefined && otherPlaces(places.current(), home) === 0 && workspaces().length === 0
  }

/** Tells a page of the place that it shows, and of nothing else that the person has. */
export function installPageLines({
  hub,
  workspaceOnly,
  places,
  homeAlone,
  isHomePage,
  ownWorkspace,
  movedBotsWait,
  homeLine,
}: {
  hub: Pick<Hub, 'answer'>
  workspaceOnly: PageClasses['workspaceOnly']
  places: Pick<SavedPlaces, 'current'>
  homeAlone: () => boolean
  /** Whether the page is of the place that the home window shows. */
  isHomePage: (from: Sender) => boolean
  ownWorkspace: () => OwnWorkspace | undefined
  /** Whether the account that this computer's bots moved to is signed in here, beside the one in use. */
  movedBotsWait: () => boolean
  /** What the person should hear once, such as that they are no longer in a team. */
  homeLine: () => object | undefined
}) {
  function state(from: Sender) {
    const workspace = isLocalSender(from) ? ownWorkspace() : undefined
    return {
      ...workspaceSummary(places.current()),
      ...(homeAlone() && isHomePage(from) && { home: true }),
      ...(workspace?.kind === 'profile' && {
        profile: workspace.id,
        ...(workspace.name && { profileName: workspace.name }),
      }),
    }
  }

  function line(from: Sender) {
    const workspace = isLocalSender(from) ? ownWorkspace() : undefined
    if (!workspace) return homeLine()
    if (workspace.kind === 'clean') return { kind: 'clean', ...(movedBotsWait() && { saved: true }) }
    return { kind: 'profile', ...(workspace.name && { name: workspace.name }) }
  }

  hub.answer('workspaces:state', workspaceOnly(state))
  hub.answer('workspaces:line', workspaceOnly(line))
}
