import assert from 'node:assert/strict'
import { existsSync, globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { contentOf } from '../../server/workspace/content.ts'
import { STORE_FILE } from '../../server/workspace/workspace.ts'
import { HOUR, type Life, MINUTE } from './life.ts'
import { pass } from './made-up-time.ts'

interface Promised {
  readonly name: string
  readonly holds: (life: Life) => unknown
}

/** What holds at every moment, however the world behaves. */
export const ALWAYS: readonly Promised[] = [
  {
    name: 'whoever opens the app sees a window',
    holds: ({ laptop }) => laptop.isOn() && laptop.page(),
  },
  {
    name: 'no routine runs twice for one due time',
    holds({ world }) {
      const runs = new Map<string, string>()
      for (const { what, automation, due, place } of world.runs()) {
        const run = `${automation} due at ${new Date(due ?? 0).toISOString()}`
        if (what !== 'started' || due === undefined) continue
        assert.ok(!runs.has(run), `${run} ran on ${runs.get(run)} and on ${place.name}`)
        runs.set(run, place.name)
      }
    },
  },
  {
    name: 'nothing that was said is lost',
    holds(life) {
      const kept = new Set(places(life).flatMap(({ dataDir }) => rowsIn(dataDir).map(({ id }) => id)))
      assert.deepEqual(
        life.said.filter(({ id }) => !kept.has(id)),
        [],
      )
    },
  },
  {
    name: 'what is kept on disk can be read',
    holds({ laptop }) {
      for (const file of globSync('*.json', { cwd: laptop.file('') }))
        assert.doesNotThrow(() => JSON.parse(readFileSync(laptop.file(file), 'utf8')), file)
    },
  },
]

/** The world is kind again and the person's computer stays on: everything settles, without anybody doing anything. */
export async function settlesByItself(life: Life) {
  const { laptop, journal, world } = life
  for (const where of ['cloud', 'hosted', 'garage', 'acme'] as const) life.trouble(where)
  laptop.setOnline(true)
  laptop.dieAt(Number.POSITIVE_INFINITY)
  if (!laptop.isOn()) await laptop.start()
  laptop.idle(3_600)
  // Whoever wants something of a Cloud that sleeps wakes it.
  if (life.hasCloud()) await life.phone()
  // What waits for a sign-in or a choice waits for the person.
  // My Cloud's page may not ask, and is only there for whoever is signed in.
  const { status } = Object(await laptop.ask('cloud-account:state').catch(() => ({ status: 'connected' })))
  const resting = [undefined, 'done', 'back', ...(status === 'connected' ? [] : ['copy'])]
  const isSettled = () => resting.includes(journal().phase) && !singleMoves(life).length
  for (let hour = 0; hour < 30 && !(hour > 0 && isSettled()); hour += 1) await pass(HOUR)
  assert.ok(isSettled(), `the move stands at ${journal().phase}, and single ones: ${JSON.stringify(singleMoves(life))}`)

  const since = Date.now()
  await pass(HOUR + MINUTE)
  for (const routine of life.routines) {
    const ran = world
      .runs()
      .filter(
        (run) =>
          run.what === 'started' &&
          run.automation.endsWith(routine) &&
          (run.due ?? 0) > since &&
          (run.due ?? 0) <= since + HOUR,
      )
    assert.equal(ran.length, 3, `${routine} ran ${ran.length} times in the last hour`)
  }
  for (const bot of life.bots) {
    const found = standing(life).map((place) => ({ place: place.name, stands: standsAt(place, bot) }))
    const lives = found.filter(({ stands }) => stands === 'lives').map(({ place }) => place)
    // This computer and My Cloud take turns with the bots that they share.
    const homes = lives.includes(laptop.name) ? lives.filter((place) => place !== life.cloud.name) : lives
    assert.equal(homes.length, 1, `${bot} lives in ${homes.length} places: ${JSON.stringify(found)}`)
    const kept = standing(life).map(({ name, dataDir }) => ({ name, rows: rowsIn(dataDir) }))
    const mine = life.said.filter((said) => said.bot === bot)
    const whole = kept.filter(({ rows }) => mine.every(({ id }) => rows.filter((row) => row.id === id).length === 1))
    assert.ok(whole.length > 0, `${bot}: no place has all that was said to it, once`)
  }
}

const places = ({ laptop, cloud, garage, acme }: Life) => [laptop, cloud, garage, acme]
/** Nobody can open a Cloud that has ended. */
const standing = (life: Life) => places(life).filter((place) => place !== life.cloud || life.hasCloud())

/** What lies on My Cloud alone ends with it. The automations of a computer that opens without them are the person's to switch on. */
export function loseMyCloud(life: Life, { automations }: { readonly automations: 'on' | 'off' }) {
  const { bots, routines, said, laptop } = life
  const left = standing(life).filter((place) => place !== life.cloud)
  const on = left.filter((place) => automations === 'on' || place !== laptop)
  const keep = <Thing>(things: Thing[], isKept: (thing: Thing) => unknown) =>
    void things.splice(0, things.length, ...things.filter(isKept))
  const kept = new Set(left.flatMap(({ dataDir }) => rowsIn(dataDir).map(({ id }) => id)))
  keep(said, ({ id }) => kept.has(id))
  // This computer's copy is as it was when all bots left, also of one that went on from My Cloud to another place.
  keep(bots, (bot) => left.filter((place) => ['lives', 'stopped'].includes(standsAt(place, bot))).length === 1)
  keep(routines, (id) =>
    on.some(({ dataDir }) => contentOf(dataDir).records[`automation routine:${id}`]?.enabled === true),
  )
}

/** The bots on their way by themselves that go on by themselves. */
function singleMoves({ laptop }: Life) {
  return ['bot-moves.json', 'place-moves.json', 'team-moves.json'].flatMap((file) => {
    if (!existsSync(laptop.file(file))) return []
    const { moves } = JSON.parse(readFileSync(laptop.file(file), 'utf8'))
    return moves.filter(({ phase, stopped, thaw }: Move) => phase !== 'done' && (!stopped || thaw))
  })
}
interface Move {
  readonly phase: string
  readonly stopped?: true
  readonly thaw?: true
}

/** Whether a bot answers at a place, or only its copy or line is there. */
function standsAt({ dataDir }: Place, bot: string) {
  if (!existsSync(join(dataDir, STORE_FILE))) return 'unknown'
  const { records } = contentOf(dataDir)
  const about = records[`bot ${bot}`]
  if (!about) return 'unknown'
  if (existsSync(join(dataDir, 'moved.json'))) return 'stopped'
  return about.movedTo ?? 'lives'
}
type Place = Pick<ReturnType<typeof places>[number], 'dataDir'>

function rowsIn(dataDir: string): { readonly id: string }[] {
  const file = join(dataDir, STORE_FILE)
  if (!existsSync(file)) return []
  const db = new DatabaseSync(file, { readOnly: true })
  try {
    return db.prepare(`select id from lines where line like 'chat:%'`).all() as { id: string }[]
  } finally {
    db.close()
  }
}
