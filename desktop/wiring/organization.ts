import { existsSync } from 'node:fs'
import type { Child } from '../../platform/children.ts'
import { createMenuAction } from '../app/menus/menu-action.ts'
import { agrees } from '../ground/agrees.ts'
import { realClock, wait } from '../ground/clock.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { activeRemote, LOCAL_ID } from '../ground/saved-places/environments.ts'
import { reasonOf } from '../ground/steps.ts'
import {
  createOrganizationEntry,
  type Left,
  settingsPending,
  withoutSettingsPending,
  withSettingsPending,
} from '../organization/portal/entry.ts'
import type { PortalClient } from '../organization/portal/portal-client.ts'
import { type AreaAnswers, answerArea, answerRows } from '../pages/senders/channel-rows.ts'
import type { RemotePolicy } from '../phone/remote-policy.ts'
import type { Buying } from './buying.ts'
import type { wireCredentials } from './credentials.ts'
import type { Everywhere } from './everywhere.ts'

/** A quit waits so long for the portal to hear of a sign-out. */
const REVOCATION_WAIT_MS = 2_500
/** A keyring may ask for its password, which takes as long as the person likes. */
const READ_WAIT_MS = 2_000

/** What this computer's page asks of the sign-in. */
const ANSWERS: AreaAnswers<PortalClient> = {
  // As long as a saved sign-in is being read, nobody is told that there is none.
  'organization:state': (client) =>
    Promise.race([client.whenRestored(), wait(realClock, READ_WAIT_MS)]).then(client.state),
  'organization:begin': (client, input) => client.begin(input),
  'organization:reopen': (client) => client.reopen(),
  'organization:cancel': (client) => client.cancel(),
  'organization:refresh': (client) => client.refresh(),
}

/** The person's organization: this computer's sign-in there, and the way to it. */
export function wireOrganization({
  credentials,
  settings,
  leaving,
  ...everywhere
}: Everywhere & {
  readonly credentials: ReturnType<typeof wireCredentials>
  readonly settings: () => Buying['settings']
  /** What ends before the person has left their organization. */
  readonly leaving: () => void
}) {
  const {
    shell,
    path,
    isRemoteClient,
    otherComputer,
    places,
    localServer,
    mainWindow,
    senders,
    switching,
    errorBox,
    t,
    log,
  } = everywhere
  const { hub, desk, life } = shell
  const file = path('company-connection.bin')
  const isAllowed = () => life.facts.packaged && !isRemoteClient()
  const { open, opened, opening } = onFirstUse(async () => {
    const { openOrganization } = await import('./open-organization.ts')
    return openOrganization({ ...everywhere, file })
  })
  /** Whoever never signed in loads nothing of it. */
  const hasSaved = () => isAllowed() && existsSync(file)

  async function client(): Promise<PortalClient> {
    if (!isAllowed())
      throw new Error('Organization sign-in requires the installed desktop app running on this computer.')
    return (await open()).client
  }
  answerArea(hub, {
    guard: senders.localWorkspaceOnly,
    open: client,
    answers: {
      ...ANSWERS,
      'organization:disconnect'(client) {
        leaving()
        return client.disconnect()
      },
    },
  })

  async function confirm({ kind, name, address }: Left): Promise<boolean> {
    const isOther = kind === 'companion'
    const consequence = t(`native.dialog.org.${isOther ? 'consCompanion' : 'consHosted'}`)
    const question = {
      kind: 'question',
      message: t(`native.dialog.org.${isOther ? 'msgCompanion' : 'msgHosted'}`, { name }),
      detail: address ? `${address}\n\n${consequence}` : consequence,
      buttons: [t(`native.dialog.org.${isOther ? 'disconnect' : 'useHere'}`), t('native.common.cancel')],
    } as const
    return agrees(desk, question, mainWindow.current())
  }

  async function openSettings() {
    if (!life.facts.packaged) throw new Error('Organization sign-in requires the installed desktop app.')
    if (!localServer.server.ready)
      throw new Error('This installation is unavailable. Restart the app and try organization sign-in again.')
    if (isRemoteClient() || activeRemote(places.current()))
      throw new Error('Choose this computer before signing in with your organization.')
    await settings().openOrganization()
  }

  const entry = createOrganizationEntry({
    places: places.current,
    otherComputer: otherComputer.get,
    isPending: () => settingsPending(credentials.read()),
    confirm,
    showThisComputer: () => switching.goTo(LOCAL_ID),
    leaveOtherComputer: (other) => credentials.update((saved) => withSettingsPending(saved, other)),
    forgetPending: () => credentials.update(withoutSettingsPending),
    openSettings,
    relaunch: mainWindow.relaunch,
  })
  answerRows(hub, [
    { channel: 'organization:settings-opened', guard: senders.localWorkspaceOnly, answer: entry.settingsOpened },
  ])

  const run = createMenuAction({ errorBox, t })
  /** The person hears why it led nowhere, and a launch goes on meanwhile. */
  const told = (way: () => Promise<boolean>): Promise<boolean> =>
    way().catch((error) => {
      void run(() => Promise.reject(error))
      return false
    })

  return {
    name: 'organization',
    /** Fails where nobody can sign in. */
    client,
    /** Restores the saved sign-in. Nothing waits for it. */
    start() {
      if (hasSaved()) void open().catch((error) => log(`organization: ${reasonOf(error)}`))
    },
    /** Goes on with a way to the settings that took a restart. Answers whether there was one. */
    restore: () => told(entry.restore),
    /** For the link and the menu. Answers whether it led to the settings. */
    openSettings: () => told(entry.request),
    /** A server that is ready has yet to hear of the organization. */
    serverReady() {
      void opened()?.packages.runtimeReady()
      void opened()?.client.refresh()
    },
    /** Of the server, which says what became of the packages. */
    receive: (child: Child, message: unknown) => opened()?.packages.receive(child, message) === true,
    /** Its word on others reaching this computer, as far as it is known now. */
    remotePolicy(): RemotePolicy {
      const client = opened()?.client
      const policy = client?.policy()
      const forbiddenBy = policy?.remoteAccess === false ? policy.organizationName : undefined
      return { isKnown: client ? client.policyKnown() : !hasSaved(), forbiddenBy }
    },
    /** Settles once that is known, or can't be for now. */
    async whenRestored(): Promise<void> {
      if (hasSaved()) await (await open()).client.whenRestored()
    },
    close() {
      opened()?.packages.close()
      opened()?.client.close()
    },
    stops: [
      { name: 'organization sign-in', run: async () => (await opening())?.client.removal() },
      {
        name: 'organization sign-out',
        run: async () => (await opening())?.client.revocation(),
        limitMs: REVOCATION_WAIT_MS,
      },
    ],
  }
}
