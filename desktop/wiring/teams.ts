import type { Launching } from '../app/launch/begin-launch.ts'
import type { CloudAccountState } from '../cloud/clouds/account-state.ts'
import { agrees } from '../ground/agrees.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { Team } from '../moves/teams/team-join.ts'
import type { wireAccounts } from './accounts.ts'
import type { Everywhere } from './everywhere.ts'
import type { wireLinks } from './links.ts'

/** The ways into a team: its link, the first sign-in of somebody who was invited, and the profile that they bring along. */
export function wireTeams({
  shell,
  path,
  launching,
  cookieRequests,
  localServer,
  mainWindow,
  links,
  account,
  accounts,
  switching,
  openCloudSettings,
  t,
  log,
}: Everywhere & {
  launching: Launching
  links: ReturnType<typeof wireLinks>
  accounts: ReturnType<typeof wireAccounts>
  openCloudSettings: () => unknown
}) {
  const { desk } = shell
  let canOpen = false

  const show = (team: Team) => void switching.openTeam(team)
  async function askForOther(email: string): Promise<boolean> {
    const question = {
      kind: 'question',
      message: t('native.teamLink.otherTitle'),
      detail: t('native.teamLink.otherDetail', { email }),
      buttons: [t('native.teamLink.signIn'), t('native.common.cancel')],
      preferred: 0,
    } as const
    return agrees(desk, question, mainWindow.current())
  }

  async function load() {
    const [{ createTeamJoin }, { createTeamLanding }, { createTeamProfiles }] = await Promise.all([
      import('../moves/teams/team-join.ts'),
      import('../moves/teams/team-landing.ts'),
      import('../moves/teams/team-profile.ts'),
    ])
    const landing = createTeamLanding({
      file: jsonFile(path('team-landing.json')),
      open: show,
      hasOwnPlace: switching.home.hasOwnPlace,
      log,
    })
    const join = createTeamJoin({
      account: account.client,
      canOpen: () => canOpen,
      addAccount: accounts.addBrowser,
      open(team) {
        // First: the same state can land the person in a team, too.
        landing.opened(team.id)
        show(team)
      },
      askForOther,
      reveal: links.reveal,
      showAccount: openCloudSettings,
      log,
    })
    const profiles = createTeamProfiles({ fetch: cookieRequests.fetch, askHere: localServer.request, log })
    return { landing, join, profiles }
  }
  /** Nothing of it is needed before the account says something, or a link does. */
  const { open, opening } = onFirstUse(load)
  if (launching.teamLink) void open().then(({ join }) => join.request(launching.teamLink ?? '', { launch: true }))

  return {
    /** A link was followed. */
    follow: (teamId: string) => void open().then(({ join }) => join.request(teamId)),
    /** After each new state of the account. */
    async changed(state: CloudAccountState) {
      const { join, landing } = await open()
      join.changed(state)
      landing.changed(state)
    },
    /** The window shows a team's Cloud. */
    async reached({ id, origin }: { readonly id: string; readonly origin: string }) {
      const { landing, profiles } = await open()
      landing.opened(id)
      await profiles.opened(origin)
    },
    /** The app can show a window. Its saved sign-in is waited for, but not long. */
    async ready() {
      await account.restoring()
      canOpen = true
      const { join } = (await opening()) ?? {}
      join?.deliver()
    },
  }
}
