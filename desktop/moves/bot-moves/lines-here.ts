import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { sameCloud } from '../../cloud/clouds/same-cloud.ts'
import { cleaner, fittingItems } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { HomeHere, OneHomeCloud } from '../one-home/needs.ts'
import { MY_CLOUD } from './chosen-record.ts'
import { ID } from './move-record.ts'

const line = v.object({
  id: v.pipe(v.string(), v.regex(ID)),
  name: v.string(),
  movedTo: v.object({
    state: v.literal('moved'),
    team: v.object({ id: v.literal(MY_CLOUD.id) }),
    /** Where that Cloud answered. */
    cloud: v.string(),
  }),
})
const read = cleaner(v.object({ bots: fittingItems(line) }))

interface Needs {
  readonly journal: JsonFile
  readonly local: Pick<HomeHere, 'call' | 'json'>
  readonly cloud: () => OneHomeCloud | null
  readonly gone: (origin: string) => Promise<unknown>
}

/**
 * The bots' folder alone may have come to this computer. The lines in it then still say which bots live on the person's Cloud,
 * and they are noted anew: nothing would bring them back when that one ends.
 */
export function createLinesHere({ journal, local, cloud, gone }: Needs) {
  let isKnown = false
  return {
    async note() {
      const mine = cloud()
      if (isKnown || !mine?.verified) return
      isKnown = journal.read() !== null
      if (isKnown) return
      const lines = Map.groupBy(read(await local.json('/api/bots?messages=0'))?.bots ?? [], (bot) => bot.movedTo.cloud)
      const moves = []
      for (const [origin, found] of lines) {
        // Of the Clouds that aren't My Cloud, the service calls gone only those of this account.
        if (!sameCloud({ origin }, mine) && !(await gone(origin))) continue
        const bots = found.map(({ id, name }) => ({ id, name }))
        const bot = { id: `bots-${randomUUID()}`, name: bots[0]?.name }
        const whose = { account: mine.account, cloud: { origin } }
        moves.push({ bot, team: MY_CLOUD, bots, ...whose, phase: 'done', told: true })
      }
      isKnown = moves.length === lines.size
      // Meanwhile a move may have begun.
      if (moves.length && journal.read() === null) journal.write({ v: 1, moves })
    },
    /** This bot went on from My Cloud: by its line, it would come back here all the same when that ends. */
    async wentOn(bot: string) {
      const route = `/api/bot-moves/${bot}`
      const { movedTo } = Object((await local.call('GET', route)).body)
      if (movedTo?.state === 'moved' && movedTo.cloud)
        await local.call('POST', route, { v: 1, state: 'moved', team: MY_CLOUD })
    },
  }
}
