import { existsSync } from 'node:fs'
import { onFirstUse } from '../../ground/first-use.ts'
import { reasonOf } from '../../ground/steps.ts'
import { nothingSent } from '../../moves/cloud-send/notice.ts'
import type { OwnHome } from '../../moves/own-home/own-home.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import { wireBotsAlone } from './bots-alone.ts'
import type { MovesNeeds, openMoves } from './open-moves.ts'

/** The person's bots on their way to My Cloud. */
export function wireOneHome(needs: MovesNeeds & { readonly ownHome: Pick<OwnHome, 'home'> }) {
  const { shell, path, senders, account, log } = needs
  const has = (name: string) => existsSync(path(name))
  const hasMoved = () => ['one-home', 'bot-moves', 'home-mirror'].some((name) => has(`${name}.json`))
  const alone = wireBotsAlone(needs)
  const hasLine = () => Boolean(needs.ownHome.line() ?? needs.teamMove())
  const hasAccount = () => account.client()?.state().account !== undefined
  type Moves = ReturnType<typeof openMoves>
  let closed = false
  /** A page was told that there is nothing to say, and hears when there is. */
  let told = false

  /** The launch doesn't wait for all this to load. */
  const { open, opening, opened } = onFirstUse(async () => {
    const { openMoves } = await import('./open-moves.ts')
    const moves = openMoves(needs)
    if (closed) moves.close()
    else if (told) moves.pages.tell()
    return moves
  })

  /** Something may have changed for the move: the sign-in, My Cloud, or the workspace that runs here. */
  async function look() {
    if (closed || !account.isRestored()) return
    if (isAlone()) return alone.look()
    const { home, mirror, chosen } = await open()
    if (hasAccount() && !(await alone.settle(mirror))) return
    void mirror.kick()
    // Everything goes to the server that they chose as home.
    if (needs.ownHome.active()) await chosen.drop()
    await Promise.all([chosen.kick(), home.kick()])
  }
  const isAlone = () => !opened() && !hasAccount() && !hasMoved()
  /** None does with a sign-in that the service ended, so the person may leave that one. */
  const botsGoOn = () =>
    account.client()?.state().status !== 'reauth-required' && (opened()?.chosen.underWay() || needs.botsMoving())
  const lookSoon = () => void look().catch((error) => log(`one home: ${reasonOf(error)}`))
  void account.restored.then(lookSoon)

  /** The server of the person's own where the bots live, if they do. */
  function atServer() {
    const { name: place } = needs.ownHome.home() ?? {}
    return place === undefined ? {} : { place }
  }
  const { cloudPageSender: eitherPage, computerPageSender: thisPage } = senders
  /** What pages ask: by whom it may be asked, and who answers. */
  const channels: readonly [name: string, guard: Guard, answer: (moves: Moves, ...given: unknown[]) => unknown][] = [
    ['cloud-send:dismiss', eitherPage, ({ pages }, signature) => pages.dismiss(String(signature))],
    ['cloud-send:move-retry', eitherPage, ({ pages }) => pages.retryMove()],
    ['one-home:keep', eitherPage, ({ keepSwitch }) => ({ ...keepSwitch.state(), ...atServer() })],
    ['one-home:keep-set', eitherPage, ({ keepSwitch }, on) => keepSwitch.set(on === true)],
    ['cloud-send:bot-move-state', thisPage, ({ choice }) => choice.state()],
    ['cloud-send:bot-choices', eitherPage, ({ choice }) => choice.choices()],
    ['cloud-send:move-changes', thisPage, ({ choice }, ids) => choice.changes(texts(ids))],
    ['cloud-send:move-bots', eitherPage, ({ choice }, ids, how) => choice.move(texts(ids), readHow(how))],
    ['cloud-send:move-everything', eitherPage, ({ choice }) => choice.moveEverything()],
    ['cloud-send:bot-move-retry', thisPage, ({ choice }) => choice.retry()],
    ['cloud-send:bot-move-cancel', thisPage, ({ choice }) => choice.callOff()],
    ['cloud-send:open-my-cloud', thisPage, () => void needs.switching.openMyCloud()],
  ]
  for (const [name, guard, answer] of channels) {
    shell.hub.answer(
      name,
      guard(name, async (_, ...given) => answer(await open(), ...given)),
    )
  }

  // Each page asks this as it comes, and most people have no move to hear of.
  shell.hub.answer(
    'cloud-send:notice',
    eitherPage('cloud-send:notice', async () => {
      if (opening() || hasAccount() || hasMoved() || has('cloud-send.json') || hasLine())
        return (await open()).pages.notice()
      told = true
      return nothingSent()
    }),
  )

  return {
    open,
    look: lookSoon,
    serverReady() {
      alone.serverReady()
      if (isAlone() || alone.isOwed(opened())) lookSoon()
    },
    /** Tells the page on screen how the moves stand, once it has asked. */
    tell() {
      const moves = opened()
      if (moves) moves.pages.tell()
      else if (told && hasLine()) void open().catch((error) => log(`one home: ${reasonOf(error)}`))
    },
    /** This computer and My Cloud still share the bots' work, for all that is known. */
    isSharing: () => opened()?.mirror.isSharing() ?? (!account.isRestored() || hasAccount()),
    /** The bots here are on the My Cloud of an account that waits. */
    isAnothers: () => opened()?.mirror.isAnothers() === true,
    /** Why the account in use can't be left now. */
    holding: () => (opened()?.home.moving() || botsGoOn() ? 'moving' : undefined),
    comingHome: () => opened()?.home.journal()?.phase === 'keeping',
    /** A move goes on by what the service says of the account. */
    underWay: () => opened()?.home.underWay() || botsGoOn(),
    busy: () => opened()?.home.busy() === true,
    close() {
      closed = true
      opened()?.close()
    },
    aboutToLeave: async () => opened()?.mirror.aboutToLeave(),
    /** The account leaves: its Cloud and this computer run the bots by themselves from now on. */
    leaving: async () => opened()?.mirror.leave(),
    /** Ends this computer's server. If its bots run here, My Cloud goes on with them. */
    endServer: (end: () => Promise<unknown>) => opened()?.mirror.end(end) ?? end(),
  }
}

const texts = (given: unknown) => (Array.isArray(given) ? given.map(String) : [])
/** Unless the person says otherwise, the bots' folders are lent, and commands aren't. */
function readHow(given: unknown) {
  const { folder, commands } = Object(given)
  return { folder: folder !== false, commands: commands === true }
}
