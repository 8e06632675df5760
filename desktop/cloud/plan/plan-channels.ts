import type { Hub, Sender } from '../../../platform/hub.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { answerRows, type Row } from '../../pages/senders/channel-rows.ts'
import { type Guard, isLocalSender } from '../../pages/senders/local-origin.ts'
import { UPGRADE_SOURCES } from '../cloud-account/checkout-sources.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudListEntry } from '../clouds/cloud-list.ts'
import { ownCloudSnapshot, planSnapshot } from './plan-snapshot.ts'
import type { TrialNotices } from './trial-notices.ts'

interface Needs {
  readonly hub: Hub
  readonly senders: {
    /** For this computer's page and My Cloud's. */
    readonly cloudPageSender: Guard
    /** Another Cloud of the person's own, whose page asks. */
    ownCloudPage(from: Sender): CloudListEntry | undefined
  }
  /** None before the launch came to it. */
  readonly client: () => CloudAccountClient | undefined
  readonly opened: () => Promise<CloudAccountClient>
  readonly notices: TrialNotices
  /** Whether this is the page of the place where the bots live. */
  readonly isHomePage: (from: Sender) => boolean
  readonly t: NativeText
}

/** The plan, for pages in the app's window: this computer's own, My Cloud's, and a little for the person's other Clouds. */
export function installPlanChannels({ hub, senders, client, opened, notices, isHomePage, t }: Needs) {
  const { cloudPageSender: mine, ownCloudPage } = senders
  const anyOwn: Guard = (channel, handler) => {
    const guarded = mine(channel, handler)
    return (from, ...values) => (ownCloudPage(from) ? handler : guarded)(from, ...values)
  }

  function state(from: Sender) {
    const other = ownCloudPage(from)
    const now = client()?.state()
    const snapshot = other ? ownCloudSnapshot(other) : planSnapshot(now, notices.due(now))
    return { ...snapshot, ...(isHomePage(from) && { home: true }) }
  }

  /** Only to a plan that the service lets the app move to now. */
  const movingUp =
    (move: 'upgradePreview' | 'upgrade') =>
    async (_: Sender, plan: unknown, source: unknown): Promise<unknown> => {
      const account = await opened()
      const offered = account.state().usage?.upgrades.some(({ tier }) => tier === plan)
      const known = UPGRADE_SOURCES.some((name) => name === source)
      if (!offered || !known) throw new Error(t('native.cloud.chooseUpgrade'))
      return account[move](plan, source)
    }

  const rows: readonly Row[] = [
    { channel: 'cloud-plan:state', guard: anyOwn, answer: state },
    { channel: 'cloud-plan:notice-seen', guard: mine, answer: () => notices.seen(client()?.state()) },
    { channel: 'cloud-plan:manage', guard: anyOwn, answer: async () => void (await (await opened()).openDashboard()) },
    { channel: 'cloud-plan:upgrade-preview', guard: mine, answer: movingUp('upgradePreview') },
    { channel: 'cloud-plan:upgrade', guard: mine, answer: movingUp('upgrade') },
    {
      channel: 'cloud-plan:cancel',
      guard: mine,
      answer: async (from, survey) => toldTo(from, await (await opened()).cancelPlan(survey)),
    },
    {
      channel: 'cloud-plan:keep',
      guard: mine,
      answer: async (from) => toldTo(from, await (await opened()).keepPlan()),
    },
    {
      channel: 'cloud-plan:room-not-now',
      guard: mine,
      answer: async (_, id) => (await opened()).roomNotNow(typeof id === 'string' ? id.slice(0, 64) : ''),
    },
    { channel: 'cloud-plan:restart-now', guard: mine, answer: async () => (await opened()).restartNow() },
  ]
  answerRows(hub, rows)
}

/** The account's state names the person, their Clouds and their teams. A Cloud's page sees the plan alone. */
function toldTo(from: Sender, came: { readonly outcome: string; readonly state?: unknown }) {
  const { state: _, ...ofPlan } = came
  return isLocalSender(from) ? came : ofPlan
}
