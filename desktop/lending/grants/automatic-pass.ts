import { randomUUID } from 'node:crypto'
import type { Log } from '../../ground/log.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { createTurns } from '../../ground/turns.ts'
import { automaticGrant, type Lent, lendsAsWanted } from './automatic-grant.ts'
import type { Folders } from './folders.ts'
import { isCloudGrant } from './grant.ts'
import type { Grants } from './grants.ts'
import type { SignIn } from './standing.ts'

interface PassNeeds {
  readonly grants: Grants
  readonly folders: Folders
  /** The person's home folder. */
  readonly home: string
  /** My Cloud first. */
  ownClouds(): readonly RemoteEntry[]
  myCloud(): RemoteEntry | undefined
  /** The sign-in that vouches for a place now. */
  verified(place: RemoteEntry): SignIn | undefined
  /** Whether apps and screen can be lent. */
  screen(): Promise<boolean>
  /** Some place may use this computer. */
  isLent(): boolean
  lendsTerminal(place: RemoteEntry): boolean
  /** Lends anew, unless the answer of `still` is no by then. */
  lend(place: RemoteEntry, lent: Lent, still: () => boolean): Promise<void>
  /** Goes on with what is lent already. */
  goOn(place: RemoteEntry): void
  readonly log: Log
}

/** Lends this computer to each Cloud of the person's own, and keeps that as it should be. Nobody clicks anything. */
export function createAutomaticPass(needs: PassNeeds) {
  const { grants, folders } = needs
  const tell = (error: unknown) => needs.log(`lending: ${reasonOf(error)}`)
  const { inTurn, idle } = createTurns()
  let waiting: Promise<void> | undefined
  /** Moves on as an account leaves. What was begun for it ends. */
  let turn = 0

  return {
    /** Settles after a pass that began later than this. `projects` go to one place alone, with editing. */
    run(projects: readonly string[] = [], target?: RemoteEntry): Promise<void> {
      if (waiting && projects.length === 0) return waiting
      const next = inTurn(async () => {
        if (waiting === next) waiting = undefined
        await pass(projects, target).catch(tell)
      })
      waiting = next
      return next
    },
    /** Settles once none is under way. */
    idle,
    callOff() {
      turn += 1
    },
  }

  async function pass(projects: readonly string[], target: RemoteEntry | undefined) {
    const mine = turn
    const goesOn = () => turn === mine && !grants.paused()
    if (!goesOn()) return
    if (!needs.ownClouds().some(needs.verified)) {
      // Of a server that the person lends by hand, the tray says as well whether it can use apps.
      if (needs.isLent()) await needs.screen()
      return
    }
    await grants.ready
    const picked = (path: string) => ({ id: randomUUID(), path, write: true })
    const [[home], screen, lentProjects] = await Promise.all([
      folders.lendable([{ ...picked(needs.home), home: true }]),
      needs.screen(),
      folders.lendable(projects.map(picked)),
    ])
    for (const place of needs.ownClouds()) {
      const signIn = needs.verified(place)
      if (!goesOn() || !signIn) continue
      const record = grants.of(place.id)
      // What another account was lent stays its own.
      const before = isCloudGrant(record) && record.cloud.accountId === signIn.accountId ? record : undefined
      const kept = await folders.kept(before?.folders ?? [])
      const still = () => {
        const now = grants.of(place.id)
        return goesOn() && now?.id === record?.id && now?.enabled === record?.enabled
      }
      if (!still()) continue
      const wanted = automaticGrant({
        kept,
        home,
        projects: place.id === (target ?? needs.myCloud())?.id ? lentProjects : [],
        screen,
        terminal: needs.lendsTerminal(place),
        chrome: before?.chrome === true,
      })
      if (lendsAsWanted(record, wanted)) needs.goOn(place)
      else await needs.lend(place, wanted, still).catch(tell)
    }
  }
}
