import { existsSync } from 'node:fs'
import { readAnswer } from '../ground/cloud-answer.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf } from '../ground/steps.ts'
import type { Backups } from '../organization/backups/backups.ts'
import type { PortalState } from '../organization/portal/portal-state.ts'
import { type AreaAnswers, answerArea } from '../pages/senders/channel-rows.ts'
import type { Everywhere } from './everywhere.ts'
import type { wireOrganization } from './organization.ts'

/** What this computer's page asks of backups. */
const answers: AreaAnswers<Backups> = {
  'company-backups:state': ({ state }) => state(),
  'company-backups:list': ({ list }) => list(),
  'company-backups:create': ({ create }, input) => create(input),
  'company-backups:preview': ({ preview }, input) => preview(input),
  'company-backups:restore': ({ restore }, input) => restore(input),
  'company-backups:delete': (backups, input) => backups.delete(input),
  'company-backups:cancel': ({ cancel }) => cancel(),
  'company-backups:configure-schedule': ({ configureSchedule }, input) => configureSchedule(input),
}

/** This computer's workspace, backed up with the person's organization. */
export function wireBackups({
  organization,
  ...everywhere
}: Everywhere & { readonly organization: () => Pick<ReturnType<typeof wireOrganization>, 'client'> }) {
  const { shell, path, senders, switching, localServer, log } = everywhere
  const file = path('company-backup-schedule.bin')
  const botsBefore = path('bots-before-restore.json')
  async function whereBotsLive() {
    const { createWhereBotsLive } = await import('../moves/bot-moves/where-bots-live.ts')
    const request = switching.clean.realCopy(localServer.request)
    const call = async (method: string, route: string, json?: unknown) =>
      readAnswer(await request(route, { method, json }))
    return createWhereBotsLive({ path: botsBefore, local: { call } })
  }
  const { open, opened } = onFirstUse(async () => {
    const [client, lives, { openBackups }] = await Promise.all([
      organization().client(),
      whereBotsLive(),
      import('./open-backups.ts'),
    ])
    return openBackups({ ...everywhere, client, file, whereBotsLive: lives })
  })
  answerArea(shell.hub, { guard: senders.localWorkspaceOnly, open, answers })

  return {
    /** Goes on with daily backups. Whoever never turned them on loads nothing of it. */
    start() {
      if (existsSync(file)) void open().catch((error) => log(`backups: ${reasonOf(error)}`))
    },
    organizationChanged: (state: PortalState) => opened()?.organizationChanged(state),
    /** The person leaves it: nothing more goes out in their name. */
    organizationLeft: () => opened()?.drop(),
    /** It may have put a backup in place as it started. */
    serverReady() {
      opened()?.serverReady()
      if (!existsSync(botsBefore)) return
      void whereBotsLive()
        .then(({ settle }) => settle())
        .catch((error) => log(`backups: a bot may not be where it lives (${reasonOf(error)})`))
    },
    serverGone: () => opened()?.schedule.changed(),
    isBusy: () => opened()?.isBusy() === true,
    close: () => opened()?.schedule.close(),
    stop: { name: 'backup', run: async () => opened()?.end(), limitMs: 2_500 },
  }
}
