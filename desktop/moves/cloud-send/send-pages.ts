import type { Hub } from '../../../platform/hub.ts'
import type { Page } from '../../../platform/pages.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import type { CloudSend } from './cloud-send.ts'
import { type CloudSendNotice, resultKey, sendNotice } from './notice.ts'
import type { CloudSendSnapshot } from './snapshot.ts'

/** What a move says of itself in the notice. */
export interface MoveLine {
  /** Nothing when there is nothing to say. */
  view(): object | null | undefined
  /** The person closed it. */
  seen(): void
}
/** Asked for anew each time: a move comes and goes. */
export interface MoveLines {
  /** Everything moves to My Cloud. */
  move?(): (MoveLine & { retry(): Promise<unknown> }) | undefined
  /** A bot moves from My Cloud into a team. */
  teamMove?(): MoveLine | undefined
  /** Some of this computer's bots move to My Cloud. */
  botMove?(): MoveLine | undefined
}
type Shown = 'local' | 'cloud' | undefined

/** The lines by the name that pages close them by, and the page that each belongs on. */
const LINES = {
  'one-home': { name: 'move' },
  'team-move': { name: 'teamMove', on: 'cloud' },
  'bot-move': { name: 'botMove', on: 'local' },
} as const satisfies Record<string, { readonly name: keyof MoveLines; readonly on?: Shown }>

/** Tells this computer's page and My Cloud's how a send goes, and lets the person close what they have read. */
export function createSendPages({
  hub,
  guard,
  shown,
  page,
  send,
  lines,
}: {
  readonly hub: Pick<Hub, 'answer'>
  /** Lets only those two pages ask. */
  readonly guard: Guard
  /** Which of them is on screen, whichever asks. */
  readonly shown: () => Shown
  readonly page: () => Pick<Page, 'send'> | undefined
  readonly send: () => Promise<CloudSend>
  readonly lines: MoveLines
}) {
  const notice = (snapshot: CloudSendSnapshot): CloudSendNotice => {
    const place = shown()
    const told = Object.values(LINES).flatMap((line) => {
      const view = 'on' in line && line.on !== place ? undefined : lines[line.name]?.()?.view()
      return view ? [[line.name, view]] : []
    })
    return { ...sendNotice(snapshot), ...Object.fromEntries(told) }
  }

  async function dismiss(given: unknown) {
    const signature = String(given)
    const { snapshot, dismiss } = await send()
    if (!Object.hasOwn(LINES, signature)) return dismiss(signature)
    const { name } = LINES[signature as keyof typeof LINES]
    lines[name]?.()?.seen()
    // The move's line told how its last send ended, too.
    const { last } = snapshot()
    return name === 'move' && last ? dismiss(resultKey(last)) : snapshot()
  }

  const channels: Readonly<Record<string, (given: unknown) => Promise<CloudSendSnapshot>>> = {
    'cloud-send:notice': async () => (await send()).snapshot(),
    'cloud-send:dismiss': dismiss,
    async 'cloud-send:move-retry'() {
      await lines.move?.()?.retry()
      return (await send()).snapshot()
    },
  }
  for (const [channel, run] of Object.entries(channels)) {
    hub.answer(
      channel,
      guard(channel, async (_, given) => notice(await run(given))),
    )
  }

  /** A page that isn't there now asks when it comes. */
  const tell = (snapshot: CloudSendSnapshot) => {
    if (shown()) page()?.send('cloud-send:notice-changed', notice(snapshot))
  }
  return {
    tell,
    /** Something changed in a move's line. */
    publish: async () => tell((await send()).snapshot()),
  }
}
