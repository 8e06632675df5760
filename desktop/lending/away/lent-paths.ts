import { isAbsolute } from 'node:path'
import type { Desk } from '../../../platform/desk.ts'
import type { Sender } from '../../../platform/hub.ts'
import type { LentFolder, LentNow } from '../../files-sync/lent-copies/lending.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { createTurns } from '../../ground/turns.ts'
import { openFolder, revealInFolder } from '../../pages/files/file-manager.ts'
import { isNetworkPath } from '../../pages/files/local-path.ts'
import type { Row } from '../../pages/senders/channel-rows.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import { type AskedPath, type LentPath, placeIn } from './look-at-path.ts'

/** A page waits no longer for a disk. */
const LOOK_MS = 3_000
const LONGEST = 4_096
/** Each tells by itself who asks. */
const anybody: Guard = (_channel, handler) => handler
const NOT_LENT = 'That folder could not be lent. Try again.'

/** A Cloud of the person's own, whose page asks. */
export interface AskingCloud {
  /** As it is now: it can be another at each step. */
  lending(): LentNow | undefined
  lend(path: string): Promise<LentFolder | undefined>
}

/**
 * What the page of a person's own Cloud may do with this computer's files: only with those that it is lent now. It hears
 * neither why another one is refused, nor where any of them lies.
 */
export function lentPathRows({
  cloudAsking,
  look,
  choose,
  desk,
  clock = realClock,
}: {
  /** Nothing for any other page. */
  cloudAsking(from: Sender): Promise<AskingCloud | undefined>
  /** In a process that may wait for a disk. */
  look(asked: AskedPath): Promise<LentPath | undefined>
  /** The person picks a folder. */
  choose(): Promise<string | undefined>
  readonly desk: Pick<Desk, 'openPath' | 'reveal'>
  readonly clock?: Clock
}): readonly Row[] {
  const { inTurn } = createTurns()
  let isPicking = false

  /** One look at a time: a page can ask for a thousand paths on a disk that doesn't answer. */
  async function find(cloud: AskingCloud, path: unknown): Promise<LentPath | undefined> {
    if (!isPath(path)) return undefined
    let isLate = false
    const looked = inTurn(async () => {
      const lent = lentNow(cloud)
      return lent && !isLate ? look({ path, ...lent }).catch(() => undefined) : undefined
    })
    const tooLate = wait(clock, LOOK_MS).then(() => {
      isLate = true
      return undefined
    })
    return Promise.race([looked, tooLate])
  }

  /** The picked folder by the names under which the Cloud's jobs have it. */
  async function pick(cloud: AskingCloud) {
    requireLent(cloud)
    const path = await choose()
    if (path === undefined) return null
    const lent = requireLent(cloud)
    const found = await look({ path, ...lent })
    if (found) {
      const { folder, place } = found
      const name = (place.split('/').at(-1) || folder.name).slice(0, 120)
      return { computerId: lent.lendingId, folderId: folder.id, path: place, name, write: folder.write }
    }
    const added = await cloud.lend(path)
    const now = lentNow(cloud)
    const folder = now?.folders.find(({ id }) => id === added?.id)
    if (!now || !folder) throw new Error(NOT_LENT)
    return { computerId: now.lendingId, folderId: folder.id, path: '', name: folder.name, write: folder.write }
  }

  const row = (channel: string, run: (cloud: AskingCloud, path: unknown) => unknown): Row => ({
    channel,
    guard: anybody,
    async answer(from, path) {
      const cloud = await cloudAsking(from).catch(() => undefined)
      if (!cloud) throw new Error(`${channel} is only available on your own Cloud's page`)
      return run(cloud, path)
    },
  })

  return [
    row('lent-path:has', async (cloud, path) => (await find(cloud, path)) !== undefined),
    row('lent-path:reveal', async (cloud, path) => {
      const found = await find(cloud, path)
      return found ? revealInFolder(found.path, desk) : 'invalid'
    }),
    row('lent-path:open-folder', async (cloud, path) => {
      const found = await find(cloud, path)
      if (!found) return 'invalid'
      return openFolder(found.path, {
        // It can have become a link meanwhile.
        open: async (real) => (placeIn(found.folder.path, real) === undefined ? NOT_LENT : desk.openPath(real)),
      })
    }),
    row('lent-path:pick-folder', async (cloud) => {
      if (isPicking) return null
      isPicking = true
      try {
        return await pick(cloud)
      } finally {
        isPicking = false
      }
    }),
  ]
}

const isPath = (path: unknown): path is string =>
  typeof path === 'string' && path.length <= LONGEST && !path.includes('\0') && !isNetworkPath(path) && isAbsolute(path)

function lentNow(cloud: AskingCloud) {
  const lent = cloud.lending()
  return lent && !('off' in lent) && !lent.paused ? lent : undefined
}

function requireLent(cloud: AskingCloud) {
  const lent = lentNow(cloud)
  if (!lent) throw new Error('Computer sharing is off')
  return lent
}
