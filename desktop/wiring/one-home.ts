import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { reasonOf } from '../ground/steps.ts'
import type { SendPages } from '../moves/cloud-send/send-pages.ts'
import type { MovesNeeds, openMoves } from './open-moves.ts'

/** A quit waits so long for My Cloud to sign the move out. */
const SIGN_OUT_MS = 3_000

/** The person's bots on their way to My Cloud. */
export function wireOneHome(needs: MovesNeeds) {
  const { shell, senders, account, log } = needs
  const journalFile = join(shell.life.folder('data'), 'one-home.json')
  type Moves = ReturnType<typeof openMoves>
  let opening: Promise<Moves> | undefined
  let opened: Moves | undefined
  let closed = false

  /** The launch doesn't wait for all this to load: it comes when it is first needed. */
  async function open(): Promise<Moves> {
    opening ??= import('./open-moves.ts').then(({ openMoves }) => openMoves(needs))
    opened = await opening
    if (closed) opened.close()
    return opened
  }

  /** Something may have changed for the move: the sign-in, My Cloud, or the workspace that runs here. */
  async function look() {
    if (closed || !account.isRestored()) return
    if (!opened && !account.client()?.state().account && !existsSync(journalFile)) return
    const { home } = await open()
    await home.kick()
  }
  const lookSoon = () => void look().catch((error) => log(`one home: ${reasonOf(error)}`))
  void account.signIns().then(lookSoon)

  const channels: Readonly<Record<string, (pages: SendPages, given: unknown) => unknown>> = {
    'cloud-send:notice': (pages) => pages.notice(),
    'cloud-send:dismiss': (pages, signature) => pages.dismiss(String(signature)),
    'cloud-send:move-retry': (pages) => pages.retryMove(),
  }
  for (const [channel, answer] of Object.entries(channels)) {
    shell.hub.answer(
      channel,
      senders.cloudPageSender(channel, async (_, given) => answer((await open()).pages, given)),
    )
  }

  return {
    open,
    look: lookSoon,
    /** Tells the page on screen how the moves stand, once it has asked. */
    tell: () => void opened?.pages.tell(),
    /** Why the account in use can't be left now. */
    holding: () => (opened?.home.moving() ? 'moving' : undefined),
    close() {
      closed = true
      opened?.close()
    },
    stop: { name: 'session of a move', run: () => opened?.session.end(), limitMs: SIGN_OUT_MS },
  }
}
