import type { Page } from '../../../platform/pages.ts'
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
interface MoveLines {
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

/** What this computer's page and My Cloud's hear of a send, and what the person closes there once it is read. */
export function createSendPages({
  shown,
  page,
  send,
  lines,
}: {
  /** Which of the two is on screen, whichever asks. */
  readonly shown: () => Shown
  readonly page: () => Pick<Page, 'send'> | undefined
  readonly send: () => Pick<CloudSend, 'snapshot' | 'dismiss'>
  readonly lines: MoveLines
}) {
  function notice(snapshot: CloudSendSnapshot = send().snapshot()): CloudSendNotice {
    const place = shown()
    const told = Object.values(LINES).flatMap((line) => {
      const view = 'on' in line && line.on !== place ? undefined : lines[line.name]?.()?.view()
      return view ? [[line.name, view]] : []
    })
    return { ...sendNotice(snapshot), ...Object.fromEntries(told) }
  }

  /** A page that isn't there now asks when it comes. */
  function tell(snapshot?: CloudSendSnapshot) {
    if (shown()) page()?.send('cloud-send:notice-changed', notice(snapshot))
  }

  return {
    notice: () => notice(),
    /** Closes a move's line, or else what the send itself says by this signature. */
    dismiss(signature: string): CloudSendNotice {
      if (!Object.hasOwn(LINES, signature)) return notice(send().dismiss(signature))
      const { name } = LINES[signature as keyof typeof LINES]
      lines[name]?.()?.seen()
      // The move's line told how its last send ended, too.
      const { last } = send().snapshot()
      return notice(name === 'move' && last ? send().dismiss(resultKey(last)) : undefined)
    },
    async retryMove(): Promise<CloudSendNotice> {
      await lines.move?.()?.retry()
      return notice()
    },
    tell,
  }
}
