import { randomUUID } from 'node:crypto'
import { agrees } from '../../ground/agrees.ts'
import { onFirstUse } from '../../ground/first-use.ts'
import { savedPlace } from '../../ground/saved-places/environments.ts'
import { reasonOf, runSteps, type Step } from '../../ground/steps.ts'
import type { MoveLine } from '../../moves/cloud-send/send-pages.ts'
import { moveFile } from '../../moves/one-home/move-file.ts'
import type { OneHome } from '../../moves/one-home/one-home.ts'
import { decidesHome, phaseIn } from '../../moves/one-home/phases.ts'
import { createOwnHome } from '../../moves/own-home/own-home.ts'
import { noteUnknownHome } from '../../moves/own-home/unknown-home.ts'
import { withEnvironment } from '../../places/environments/edits.ts'
import { readFreezeMarker } from '../../this-computer/workspaces/own-copy-files.ts'
import type { LeavingHomeNeeds } from './leaving-home.ts'
import type { LentComputer } from './lent-computer.ts'

interface Needs extends LeavingHomeNeeds {
  readonly lending: () => LentComputer
  /** What draws anything of it, in order. */
  readonly changed: readonly Step[]
  readonly isSharing: () => boolean
  /** What stops because everything goes to the server that the person has just chosen. */
  readonly chosen: readonly Step[]
}

/** A server of the person's own where their bots live, or go. */
export function wireOwnHome({ changed: drawn, chosen, ...needs }: Needs) {
  const { shell, path, places, cookieRequests, knownServers, t, log } = needs
  const changed = () => runSteps(drawn, log)
  const file = (name: string) => moveFile({ path: path(name), log })
  const [journal, toCloud] = [file('own-home.json'), file('one-home.json')]
  /** The launch doesn't wait for all this to load. */
  const { open, opened } = onFirstUse(async () => {
    const { openOwnHome } = await import('./open-own-home.ts')
    return openOwnHome({ ...needs, home, changed })
  })

  const home = createOwnHome({
    fetch: knownServers.plainFetch,
    cookieFetch: cookieRequests.fetch,
    environments: () => places.current().environments,
    isWhole: places.isWhole,
    saveAgain({ id, origin, name }) {
      const now = places.current()
      const makeId = () => (id && !savedPlace(now, id) ? id : randomUUID())
      places.persistEnvironments(withEnvironment(now, { origin, name }, makeId))
    },
    choice: file('own-home-choice.json'),
    met: file('own-home-servers.json'),
    phase: () => {
      const move = opened()
      return move ? move.journal()?.phase : phaseIn(journal.read())
    },
    move: open,
    movingToCloud: () => decidesHome(phaseIn(toCloud.read())),
    changed,
    begun: () => runSteps(chosen, log),
    async leaves(name) {
      const question = {
        message: t('native.home.serverChanged', { name }),
        buttons: [t('native.dialog.hanging.leave'), t('native.common.cancel')],
      }
      if (!(await agrees(shell.desk, question, needs.mainWindow.current()))) return false
      // The window follows the bots only where nobody looks at another place.
      places.stayHere()
      return true
    },
    log,
    t,
  })

  return {
    ...home,
    look(): void {
      try {
        const { environments } = places.current()
        const marker = readFreezeMarker(needs.defaultDir)
        if (!opened() && !home.active()) noteUnknownHome({ marker, journal, environments, stayHere: places.stayHere })
      } catch (error) {
        log(`own home: ${reasonOf(error)}`)
      }
      home.look()
    },
    /** Another page stands in the window. */
    arrived: () => home.arrived(URL.parse(needs.mainWindow.current()?.page.url() ?? '')?.origin),
    /** What pages show of the move; nothing before there is one. */
    line: (): (MoveLine & Pick<OneHome, 'retry' | 'journal'>) | undefined => opened(),
    busy: () => opened()?.busy() === true,
    close() {
      home.close()
      opened()?.close()
    },
  }
}
export type OwnHomeWiring = ReturnType<typeof wireOwnHome>
