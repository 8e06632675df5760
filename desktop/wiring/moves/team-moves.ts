import { existsSync } from 'node:fs'
import type { Sender } from '../../../platform/hub.ts'
import type { CloudTarget } from '../../cloud/sessions/owner-session.ts'
import { agrees } from '../../ground/agrees.ts'
import { onFirstUse } from '../../ground/first-use.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { SharedHere } from '../../moves/bot-moves/into-team.ts'
import { TEAM_CHANNELS } from '../../moves/bot-moves/team-channels.ts'
import type { ConfirmWords } from '../../moves/bot-moves/team-pages.ts'
import type { MoveLine } from '../../moves/cloud-send/send-pages.ts'
import type { Everywhere } from '../everywhere.ts'

/** Bots of My Cloud's on their way into teams. */
export function wireTeamMoves({
  shell,
  path,
  mainWindow,
  senders,
  account,
  openTeam,
  shared,
  changed,
  t,
  log,
}: Everywhere & {
  openTeam: (team: { readonly id: string; readonly name: string }) => unknown
  shared: () => Promise<SharedHere & { isGone(move: object): Promise<boolean> }>
  /** The move's line reads anew. */
  changed: () => void
}) {
  const { hub, profiles, desk } = shell

  async function load() {
    const [
      { createTeamMoves },
      { createTeamPages },
      { moveFile },
      { createSendRecords },
      { openMoveTable },
      { isOnTheWay },
    ] = await Promise.all([
      import('../../moves/bot-moves/team-moves.ts'),
      import('../../moves/bot-moves/team-pages.ts'),
      import('../../moves/one-home/move-file.ts'),
      import('../../moves/cloud-send/send-records.ts'),
      import('./move-table.ts'),
      import('../../moves/one-home/phases.ts'),
    ])
    const { fetch } = profiles.get()
    const table = openMoveTable({ path, log })
    const toCloud = moveFile({ path: path('one-home.json'), log })
    const { myCloud, teamCloud, at } = account.sessions
    const sessionAt = (cloud: CloudTarget) => at(cloud, 'team')
    const moves = createTeamMoves({
      journal: moveFile({ path: path('team-moves.json'), log }),
      records: createSendRecords({ path: path('team-move-send.json'), log }),
      account: account.client,
      myCloud,
      teamCloud,
      sessionAt,
      shared,
      isGone: async (move) => (await shared()).isGone(move),
      elsewhere: (bot) => table.elsewhere('team', bot),
      isArriving: (account) => isOnTheWay(toCloud.read(), account),
      fetch,
      onChange: changed,
      log,
    })
    const pages = createTeamPages({
      moves,
      state: () => account.client()?.state(),
      openMyCloud() {
        const mine = myCloud()
        return mine && sessionAt(mine)
      },
      confirm,
      openTeam,
      t,
    })
    return { moves, pages }
  }

  /** Over the page, which can't draw or answer it. */
  async function confirm(words: ConfirmWords): Promise<boolean> {
    const window = mainWindow.current()
    return window !== undefined && agrees(desk, words, window)
  }

  /** The launch doesn't wait for all this to load. */
  const { open, opening, opened } = onFirstUse(load)

  /** Nothing loads for moves that are over and that the person has seen. */
  async function goOn() {
    if (!opening()) {
      const [{ moveFile }, { lineOf, readMoves }] = await Promise.all([
        import('../../moves/one-home/move-file.ts'),
        import('../../moves/bot-moves/move-record.ts'),
      ])
      const moves = readMoves(moveFile({ path: path('team-moves.json'), log }).read())
      if (!lineOf(moves) && moves.every(({ phase }) => phase === 'done')) return
    }
    const { moves } = await open()
    await moves.kick()
  }

  for (const channel of TEAM_CHANNELS) {
    hub.answer(channel, async (from: Sender, ...given) => {
      // While the page that asked is still on screen.
      const asking = { page: senders.cloudPageAsking(from), origin: senders.activePageOrigin(from) }
      return (await open()).pages[channel](asking, ...given)
    })
  }

  return {
    /** What My Cloud's page shows of the latest move; nothing before there is one. */
    line: (): MoveLine | undefined => opened()?.moves,
    underWay: () => opened()?.moves.underWay() === true,
    /** Something may have changed for a move: the sign-in, or what it lists. */
    look() {
      const isSignedIn = account.client()?.state().status === 'connected'
      if (opening() || (isSignedIn && existsSync(path('team-moves.json'))))
        goOn().catch((error) => log(`team move: ${reasonOf(error)}`))
    },
    /** The app ends. */
    letGo: async () => opened()?.moves.letGoAndClose(),
  }
}
