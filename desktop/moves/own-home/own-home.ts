import { type Clock, realClock } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { type EnvironmentEntry, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { isHandSaved } from '../../places/environments/hand-saved.ts'
import { isAble, whoAnswers } from '../../places/places-together/who-answers.ts'
import { askServer, type OwnServerNeeds } from '../../places/servers/own-server.ts'
import { createOwnerWords } from '../../places/servers/owner-words.ts'
import type { OneHomeCloud } from '../one-home/needs.ts'
import type { OneHome } from '../one-home/one-home.ts'
import { aboutPhase, decidesHome, type Phase } from '../one-home/phases.ts'
import { createHomeChoice, type HomeChoice } from './home-choice.ts'

/** A move that could not begin is tried again after this long. */
const START_RETRY_MS = 30_000

interface OwnHomeNeeds extends OwnServerNeeds {
  /** The saved places, in their order. */
  readonly environments: () => readonly EnvironmentEntry[]
  /** Whether one that isn't among them was taken off by the person, and not lost with a broken file. */
  readonly isWhole: () => boolean
  /** Puts this server among them again. */
  readonly saveAgain: (server: HomeChoice) => void
  readonly choice: JsonFile
  /** Who answered first at each saved server. */
  readonly met: JsonFile
  /** Where the move stands; nothing before there is one. Fails while nobody can tell. */
  readonly phase: () => Phase | undefined
  /** The move itself, which loads when it is first needed. */
  readonly move: () => Promise<Pick<OneHome, 'kick' | 'journal' | 'keep' | 'keeps'>>
  /** All bots are on their way to My Cloud, or live there. Fails while nobody can tell. */
  readonly movingToCloud: () => boolean
  /** Something that the rail or a page draws of it. */
  readonly changed: () => unknown
  /** The person has chosen a server: no bot goes anywhere else any more. */
  readonly begun: () => unknown
  /** Asks the person whether to go on here, since another server answers in place of their home. */
  readonly leaves: (name: string) => Promise<boolean>
  readonly log: Log
  readonly t: NativeText
}
export type OwnHome = ReturnType<typeof createOwnHome>

/** A server of the person's own as their bots' one home: chosen once, proved each time that anything goes there. */
export function createOwnHome({
  environments,
  isWhole,
  saveAgain,
  choice: file,
  phase,
  move,
  movingToCloud,
  changed,
  begun,
  leaves,
  log,
  t,
  ...net
}: OwnHomeNeeds) {
  const clock: Clock = net.clock ?? realClock
  const choice = createHomeChoice({ file })
  const words = createOwnerWords({
    ...net,
    environments,
    expected: ({ origin }) => (chosen()?.origin === origin ? chosen()?.environmentId : undefined),
    changed,
    log,
  })
  const servers = () => environments().filter(isRemote).filter(isHandSaved)
  const isUnderWay = () => decidesHome(phase())
  let stopWaiting = () => {}
  let closed = false
  /** Once in a run of the app: the person may take it off again. */
  let wasSavedAgain = false
  /** The person took the server off the list. Only a look finds that out. */
  let isRemoved = false
  /** Homes in whose place another server was met. */
  const replaced = new Set<string>()

  /** For those who only ask: what can't be read says nothing. */
  const chosen = () => ifPossible(choice.read) ?? null
  const away = () => chosen() !== null && aboutPhase(ifPossible(phase) ?? 'back').away === true
  /** The saved place that is home. */
  function home(): HomeChoice | undefined {
    const kept = away() ? chosen() : null
    const place = kept && servers().find(({ origin }) => origin === kept.origin)
    return place ? { ...kept, id: place.id, name: place.name } : undefined
  }

  /** The server that may become home. Fails with why none may. */
  function candidate(id: string): RemoteEntry {
    const place = servers().find((server) => server.id === id)
    if (!place) throw new Error(t('native.home.serverGone'))
    if (isUnderWay() || choice.read()) throw new Error(t('native.home.alreadyMoving'))
    if (movingToCloud()) throw new Error(t('native.home.movingToCloud'))
    return place
  }

  async function prove({ origin, name }: RemoteEntry): Promise<string> {
    const word = await askServer(origin, net).catch(() => undefined)
    if (typeof word !== 'object' || word.whose === 'signed-out') throw new Error(t('native.home.signedOut', { name }))
    if (word.whose === 'not-own') throw new Error(t('native.home.personalServerOnly', { name }))
    if (!isAble(word, 'move')) throw new Error(t('native.home.updateServer', { name }))
    return word.environmentId
  }

  /**
   * A damaged list of places may have lost it. From the next start on it would count as taken off, and this computer's old
   * copy would open beside the bots there.
   */
  function keepListed() {
    const kept = chosen()
    const isLost = kept && !isWhole() && !servers().some(({ origin }) => origin === kept.origin)
    if (isLost && !wasSavedAgain) saveAgain(kept)
    wasSavedAgain ||= isLost === true
  }

  /** A server is still home when it is saved under another address by now. */
  async function findHome() {
    const kept = chosen()
    const isThere = (origin: string) => servers().some((server) => server.origin === origin)
    if (!kept || (isThere(kept.origin) && !kept.isLeft)) {
      isRemoved = false
      return
    }
    const now = await words.whereIs(kept.environmentId)
    if (now) choice.write({ ...kept, id: now.id, origin: now.origin, isLeft: undefined })
    isRemoved = !now && isWhole()
  }

  async function look(): Promise<void> {
    stopWaiting()
    if (closed || (!chosen() && ifPossible(phase) === undefined)) return
    keepListed()
    const oneHome = await move()
    // Called off too late: they live there.
    if (oneHome.keeps() && away()) await oneHome.keep(false)
    restoreChoice(oneHome.journal()?.cloud)
    await findHome()
    await oneHome.kick()
    stopWaiting()
    if (closed || !chosen() || (isUnderWay() && !oneHome.keeps())) return
    if (!isUnderWay() && (isRemoved || oneHome.keeps())) {
      choice.write(null)
      if (oneHome.keeps()) await oneHome.keep(false)
      changed()
    } else stopWaiting = clock.after(START_RETRY_MS, lookSoon)
  }
  const lookSoon = (): void => void look().catch((error) => log(`own home: ${reasonOf(error)}`))

  /**
   * Whoever sets their home up anew is shown an empty server from then on, while their bots stand still here as they were
   * when they left.
   */
  async function meet(origin: string | undefined) {
    const kept = home()
    const place = servers().find(({ id }) => id === kept?.id)
    if (!kept || !place || kept.origin !== origin || words.owns(place)) return
    const { environmentId, name } = kept
    const server = await whoAnswers(origin, net)
    if (!server || server.environmentId === environmentId || (await words.whereIs(environmentId))) return
    if (closed || replaced.has(environmentId)) return
    replaced.add(environmentId)
    const isLeft = await leaves(name)
    const now = choice.read()
    if (!isLeft || now?.environmentId !== environmentId) return
    choice.write({ ...now, isLeft })
    lookSoon()
  }

  /** Without it, a move that is under way would neither go on nor ever give this computer back. */
  function restoreChoice(
    cloud: { readonly origin: string; readonly account: string; readonly name?: string } | undefined,
  ) {
    if (!cloud || !isUnderWay() || choice.read()) return
    const { origin, account, name = origin } = cloud
    choice.write({ id: '', origin, environmentId: account.slice(ACCOUNT.length), name })
  }

  return {
    /** Something may have changed for it: the saved places, or the workspace that runs here. */
    look: lookSoon,
    /** Fails with why the server can't become home. */
    async start(id: string): Promise<{ readonly started: true }> {
      const place = candidate(id)
      const environmentId = await prove(place)
      // Another home can have been chosen while the server was asked.
      const { origin, name } = place
      const oneHome = await move()
      if (oneHome.keeps()) await oneHome.keep(false)
      candidate(id)
      choice.write({ id, origin, environmentId, name })
      changed()
      begun()
      lookSoon()
      return { started: true }
    },
    /** The person keeps the bots here after all. Answers whether they still can. */
    callOff(): boolean {
      if (!chosen() || away()) return false
      void move()
        .then((oneHome) => oneHome.keep(true))
        .then(look)
        .catch((error) => log(`own home: ${reasonOf(error)}`))
      return true
    },
    /** Whether the person has chosen one. */
    active: () => chosen() !== null,
    chosen,
    home,
    /** Its address, also once its place is gone: the copy that stayed here is no place to be in. */
    origin: () => (away() ? chosen()?.origin : undefined),
    owns: words.owns,
    identity: words.identity,
    /** Whether the person may make this server their home. */
    offers: (place: RemoteEntry) =>
      words.owns(place) && !chosen() && ifPossible(() => !isUnderWay() && !movingToCloud()) === true,
    refresh: words.refresh,
    /** A page of this address stands in the window. */
    arrived(origin: string | undefined) {
      words.arrived(origin)
      void meet(origin).catch((error) => log(`own home: ${reasonOf(error)}`))
    },
    /** Whether the server that was home may still run. */
    async goesOn() {
      const kept = chosen()
      return kept !== null && words.mayGoOn(kept)
    },
    /** The server, as a move knows its target. */
    target(): OneHomeCloud | null {
      const kept = chosen()
      if (!kept) return null
      const { origin, environmentId, name } = kept
      return {
        ...{ origin, machine: origin, account: ACCOUNT + environmentId, id: environmentId, name },
        ...{ ready: !isRemoved, moves: true, ended: isRemoved, paid: false, verified: true },
      }
    },
    close() {
      closed = true
      stopWaiting()
    },
  }
}

const ACCOUNT = 'own:'

function ifPossible<Answer>(ask: () => Answer): Answer | undefined {
  try {
    return ask()
  } catch {
    return undefined
  }
}
