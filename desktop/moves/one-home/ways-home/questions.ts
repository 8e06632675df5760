import * as v from 'valibot'
import { cleaner, fittingItems, lenient } from '../../../ground/forms.ts'
import { anotherComputer } from '../../home-mirror/another-computer.ts'
import type { Move } from '../move.ts'
import { sinceInput } from '../own-copy.ts'
import { readThere } from './rest.ts'

export const QUIET_MS = 30_000
const BUSY_POLL_MS = 5_000
const BOTS = '/api/bots?messages=0'

const botList = cleaner(
  v.object({
    bots: fittingItems(
      v.object({
        id: v.string(),
        busy: lenient(v.boolean()),
        activity: lenient(v.string()),
        defaultBot: lenient(v.boolean()),
        createdAt: lenient(v.number()),
      }),
    ),
    groups: fittingItems(v.object({ busyBotId: lenient(v.string()) })),
  }),
)
const summary = cleaner(
  v.object({ items: fittingItems(v.object({ kind: v.literal('bot'), id: v.string(), label: lenient(v.string()) })) }),
)

export const quietHereIn = (move: Move) => Math.max(0, QUIET_MS - sinceInput(move))

/** How long until the bots may come home: nobody types, and none of them answers, here or there. */
export async function quietIn(move: Move): Promise<number> {
  const typing = quietHereIn(move)
  if (typing > 0) return typing
  const here = await busyHereFor(move)
  if (here > 0) return here
  return (await isBusyThere(move)) ? BUSY_POLL_MS : 0
}

/** Whether one of My Cloud's bots works. Fails when it can't tell. */
export const isBusyThere = async (move: Move) =>
  isAnswering(await readThere(move, BOTS, 'My Cloud did not say whether its bots are working.'))

/** How long until this computer's bots are asked again whether they work; nothing when they don't. */
export const busyHereFor = async ({ needs }: Move) => (isAnswering(await needs.local.json(BOTS)) ? BUSY_POLL_MS : 0)

function isAnswering(listed: unknown): boolean {
  const { bots = [], groups = [] } = botList(listed) ?? {}
  return bots.some(({ busy, activity }) => busy || activity === 'working') || groups.some(({ busyBotId }) => busyBotId)
}

/** Whether this is the person's only computer, by all that My Cloud can tell. Fails when it can't. */
export async function isAlone(move: Move): Promise<boolean> {
  const me = await move.needs.me()
  if (!me) throw new Error('This computer does not know which one it is yet.')
  const lease = await readThere(move, '/api/home-lease', 'My Cloud did not say which computers use it.')
  return anotherComputer(lease, me) === null && (await botsFromBefore(move)).length === 0
}

/** The bots that were there before this computer moved, and that it never had. */
async function botsFromBefore(move: Move): Promise<readonly string[]> {
  const otherwise = 'My Cloud did not list its bots.'
  const there = summary(await readThere(move, '/api/cloud-send?move=1', otherwise))?.items ?? []
  const here = botList(await move.needs.local.json(BOTS))?.bots.map(({ id }) => id) ?? []
  const mine = new Set([...here, ...move.needs.send.known()])
  const others = there.filter(({ id }) => !mine.has(id))
  if (others.length === 0) return []
  const { startedAt = 0 } = move.journal.read() ?? {}
  const made = new Map(botList(await readThere(move, BOTS, otherwise))?.bots.map((bot) => [bot.id, bot]))
  return others
    .filter(({ id }) => {
      const { defaultBot, createdAt = startedAt } = made.get(id) ?? {}
      return !defaultBot && createdAt < startedAt
    })
    .map(({ id, label }) => label ?? id)
}
