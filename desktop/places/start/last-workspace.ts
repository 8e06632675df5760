import { LOCAL_ID } from '../../ground/saved-places/environments.ts'
import { setUpFolder } from '../../this-computer/workspaces/first-settings.ts'
import { profileDir } from '../../this-computer/workspaces/folders.ts'
import type { LocalProfiles } from '../../this-computer/workspaces/local-profiles.ts'
import { readLanguage } from '../../this-computer/workspaces/own-copy-files.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import type { HomePlaces } from './home-places.ts'

/** The workspace of this computer's own that was on screen when the app closed: its server is the one to start. */
export const createLastWorkspace = ({
  homePlaces,
  places,
  profiles,
  defaultDir,
}: {
  homePlaces: Pick<HomePlaces, 'remembered' | 'remember'>
  places: Pick<SavedPlaces, 'current'>
  profiles: Pick<LocalProfiles, 'mode' | 'places'>
  defaultDir: string
}) => ({
  /** Ready for a server. None where the bots live elsewhere: what opens is only known once the person is signed in. */
  folder(): string | undefined {
    const last = homePlaces.remembered()
    if (!last || !('profile' in last)) return undefined
    if (profiles.mode() !== 'local') return undefined
    if (places.current().activeId !== LOCAL_ID) {
      // The app was ended on its way from the workspace to that place.
      homePlaces.remember(undefined)
      return undefined
    }
    if (!profiles.places({ activeLocal: false }).some(({ id }) => id === last.profile)) return undefined
    const folder = profileDir(defaultDir, last.profile)
    setUpFolder(folder, readLanguage(defaultDir))
    return folder
  },
  /** The person's clicks are over: a workspace opens again when it is on screen, and only then. */
  keep() {
    if (profiles.mode() !== 'local') return
    const activeLocal = places.current().activeId === LOCAL_ID
    const shown = profiles.places({ activeLocal }).find(({ active }) => active)
    const last = homePlaces.remembered()
    if (shown) homePlaces.remember({ profile: shown.id })
    else if (last && 'profile' in last) homePlaces.remember(undefined)
  },
  forget: () => homePlaces.remember(undefined),
})
