import { createCarriers } from '../../moves/cloud-send/carriers/carriers.ts'
import { createCloudSend } from '../../moves/cloud-send/cloud-send.ts'
import { createSendRecords } from '../../moves/cloud-send/send-records.ts'
import { noAnswerHere } from '../../moves/cloud-send/source.ts'
import { createOneHome } from '../../moves/one-home/one-home.ts'
import { computerName, createThisComputer } from '../../moves/one-home/this-computer.ts'
import { leavingNoCopies } from '../../moves/own-home/copies-there.ts'
import { cameFromServer } from '../../moves/own-home/home-removed.ts'
import type { OwnHome } from '../../moves/own-home/own-home.ts'
import { serverAt } from '../../places/environments/edits.ts'
import { openServerSession } from '../../places/servers/own-server.ts'
import { type LeavingHomeNeeds, openLeavingHome } from './leaving-home.ts'
import type { LentComputer } from './lent-computer.ts'
import { openMoveTable } from './move-table.ts'

interface Needs extends LeavingHomeNeeds {
  readonly lending: () => LentComputer
  readonly home: Pick<OwnHome, 'chosen' | 'target' | 'goesOn'>
  readonly changed: () => void
  /** My Cloud runs copies of these bots, and has still to stop them. */
  readonly isSharing: () => boolean
}

/** Makes the one move that takes all bots to the server that the person chose. */
export function openOwnHome({ home: { chosen, target, goesOn }, changed, isSharing, ...given }: Needs) {
  const { path, places, cookieRequests, knownServers, lending, t, log } = given
  const { file, source, unsent, needs } = openLeavingHome(given)
  const table = openMoveTable(given)
  const net = { fetch: knownServers.plainFetch, cookieFetch: cookieRequests.fetch }

  /** Each one proves anew that the same server answers and is the person's alone. */
  async function open() {
    const server = chosen()
    if (!server) throw new Error(t('native.home.serverGone'))
    return openServerSession(server, { ...net, t })
  }
  const send = createCloudSend({
    source,
    cloud: {
      origin: () => chosen()?.origin ?? null,
      asleep: () => false,
      read: async (route) => (await open()).call('GET', route),
      open,
    },
    records: createSendRecords({ path: path('own-home-send.json'), log }),
    carriers: createCarriers({ unsent }),
    onChange: changed,
    t,
  })

  // Bots that came from there by themselves left lines that lead to this computer.
  const { installation } = createThisComputer({ local: needs.local })
  const move = createOneHome({
    files: { journal: file('own-home.json'), keep: file('own-home-keep.json') },
    needs: {
      ...needs,
      signInKnown: () => true,
      cloud: target,
      send: leavingNoCopies(
        { ...send, move: (options) => send.send({ ...options, reason: 'move' }) },
        {
          file: file('own-home-copies.json'),
          startedAt: () => move.journal()?.startedAt,
          session: open,
          async me() {
            const id = await installation()
            if (id === null) throw noAnswerHere()
            return { id: `computer-${id}`, name: await computerName(needs.local) }
          },
        },
      ),
      local: {
        ...needs.local,
        async freeze(origin, place) {
          const bot = table.needsHere()
          if (isSharing()) return { busy: t('cloudSetup.myCloud') }
          return bot ? { busy: bot.name, what: 'bot' } : needs.local.freeze(origin, place)
        },
      },
      session: open,
      async lend(folders) {
        const place = serverAt(places.current(), chosen()?.origin)
        if (!place) throw new Error(t('native.lend.moveWaiting'))
        await lending().lendProjects(folders, place)
      },
      installation,
      // The server needn't know more of it.
      me: async () => null,
    },
    ways: { ended: cameFromServer({ goesOn, isReplaced: () => chosen()?.isLeft === true }) },
    onChange: changed,
    log,
    t,
  })
  return move
}
