import { type Clock, wait } from '../../ground/clock.ts'
import type { Home, OwnServer } from './home.ts'
import { OPEN_MS } from './open-place.ts'
import type { Plan } from './window-plan.ts'

export interface RightServerNeeds {
  /** This computer's own. Its one server moves from one to another behind the window. */
  readonly workspaces: {
    /** The folder that the server runs on. */
    folder(): string | undefined
    /** Whether that is the empty workspace. */
    stranded(): boolean
    enter(): Promise<boolean>
    open(id: string): Promise<boolean>
    /** Off the empty workspace, back to the copy that the moved bots left. */
    leaveClean(): Promise<boolean>
  }
  readonly window: {
    /** Whether it shows a page of this computer's server, its screen aside. */
    here(): boolean
    /** This computer's screen, unless the window is there. Settles once it stands. */
    toScreen(): Promise<unknown>
    /**
     * Makes a server that was saved by hand the place on screen. False when it isn't saved any more, or doesn't answer;
     * "untrusted" when its certificate is why.
     */
    toServer(server: OwnServer, signal: AbortSignal): Promise<boolean | 'untrusted'>
  }
  readonly clock: Clock
}

/** Sees to it that the server that the window needs next runs or answers, before the window moves. */
export function createRightServer({ workspaces, window, clock }: RightServerNeeds) {
  const mustLeaveClean = (home: Home) => !home.clean && workspaces.stranded()

  return {
    mustLeaveClean,
    isThere: ({ to }: Plan, home: Home) => to !== 'workspace' && to !== 'server' && !mustLeaveClean(home),
    /** Answers whether it does. */
    async bring(next: Plan, signal: AbortSignal): Promise<boolean | 'untrusted'> {
      if (next.to === 'workspace') return next.id === undefined ? workspaces.enter() : workspaces.open(next.id)
      if (next.to === 'server') {
        const tooLong = wait(clock, OPEN_MS).then(() => false)
        return Promise.race([window.toServer(next.server, signal).catch(() => false), tooLong])
      }
      // The page that is still there would otherwise show the copy that stayed here.
      if (next.to !== 'computer' && window.here()) await window.toScreen()
      // What opens next opens all the same where that fails.
      await workspaces.leaveClean()
      return true
    },
  }
}
