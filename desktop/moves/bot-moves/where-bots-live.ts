import { rmSync } from 'node:fs'
import * as v from 'valibot'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { cleaner, fittingItems, lenient } from '../../ground/forms.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { noAnswerHere } from '../cloud-send/source.ts'
import type { HomeHere } from '../one-home/needs.ts'
import { heldBot } from './held-bot.ts'
import { ID } from './move-record.ts'
import { freeCopy } from './shared-bot.ts'

const AGAIN_MS = 5_000

const line = v.object({
  state: v.string(),
  team: v.object({ id: v.string(), name: v.string() }),
  cloud: lenient(v.string()),
})
const listed = cleaner(
  v.object({
    bots: fittingItems(
      v.object({ id: v.pipe(v.string(), v.regex(ID)), name: v.string(), movedTo: v.nullish(line, null) }),
    ),
  }),
)
type Listed = NonNullable<ReturnType<typeof listed>>['bots'][number]

/**
 * A backup that takes the place of everything here changes nothing about where each bot lives. Whole again, one that has left
 * since would do here all that it does there; and one that came back since would work nowhere, with only its old line here.
 */
export function createWhereBotsLive({
  path,
  local,
  clock = realClock,
}: {
  readonly path: string
  readonly local: Pick<HomeHere, 'call'>
  readonly clock?: Clock
}) {
  const file = jsonFile(path)
  const forget = () => rmSync(path, { force: true })

  async function botsHere(): Promise<readonly Listed[]> {
    const { ok, body } = await local.call('GET', '/api/bots?messages=0')
    const read = ok && listed(body)
    if (!read) throw noAnswerHere()
    return read.bots
  }

  async function leaveLine(bot: Listed, { team, cloud }: NonNullable<Listed['movedTo']>) {
    const copy = heldBot({ bot, team }, async () => local, { cloud })
    while ('busy' in (await copy.hold())) await wait(clock, AGAIN_MS)
    await copy.leaveLine()
  }

  return {
    /** Before the backup takes its place. False while one is on its way: nobody knows yet where it will live. */
    async note(): Promise<boolean> {
      const bots = await botsHere()
      const isSettled = bots.every(({ movedTo }) => !movedTo || movedTo.state === 'moved')
      if (isSettled) file.write({ bots })
      return isSettled
    },
    /** It took no place. */
    forget,
    /** Once it has. What fails is done after the next start of this computer's server. */
    async settle() {
      const before = new Map(listed(file.read())?.bots.map((bot) => [bot.id, bot.movedTo]))
      for (const bot of await botsHere()) {
        const [now, then] = [bot.movedTo, before.get(bot.id)]
        if (then === undefined || (now?.state === then?.state && now?.team.id === then?.team.id)) continue
        if (now) await freeCopy(local, bot, now.team)
        if (then) await leaveLine(bot, then)
      }
      forget()
    },
  }
}
export type WhereBotsLive = ReturnType<typeof createWhereBotsLive>
