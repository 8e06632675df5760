import assert from 'node:assert/strict'
import { existsSync, globSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { TOKEN_PREFIXES } from '../../desktop/ground/token-forms.ts'
import { STORE_FILE } from '../../server/workspace/workspace.ts'
import { type Computer, SERVER } from './computer.ts'
import { BENS, HOUR, type Holds, type Life, MINUTE, OWN_HOME } from './life.ts'
import { pass, passUntil } from './made-up-time.ts'

interface Promised {
  readonly name: string
  readonly holds: (life: Life) => unknown
}

/** What holds at every moment, however the world behaves. */
export const ALWAYS: readonly Promised[] = [
  {
    name: 'whoever opens the app sees a window',
    holds: ({ computers }) => computers().map((computer) => computer.isOn() && computer.page()),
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
      const kept = new Set(places(life).flatMap(({ dataDir }) => keptIn(dataDir)))
      assert.deepEqual(
        life.said.filter(({ id }) => !kept.has(id)),
        [],
      )
    },
  },
  {
    name: 'where the person wrote last, exactly that stands, or what a bot made of that',
    holds({ wrote, changed }) {
      for (const [path, text] of wrote) {
        const now = existsSync(path) && readFileSync(path, 'utf8')
        const made = new Set([text])
        for (const one of changed) if (path.endsWith(`/home/${one.name}`) && made.has(one.read)) made.add(one.text)
        if (!made.has(String(now))) assert.equal(now, text, path)
      }
    },
  },
  {
    name: 'nobody sees what is somebody else’s',
    async holds(life) {
      const { laptop, cloud, bens, garage, sessions } = life
      const of = 'select id from records where id = ? union all select id from lines where id = ?'
      const kept = places(life).flatMap(({ name, dataDir }) => (lookIn(dataDir, of, BENS, BENS).length ? name : []))
      assert.deepEqual(kept, [])
      const isAt = (place: Place) => (bot: string) => standsAt(place, bot) !== 'unknown'
      const both = life.hasSent ? [] : life.bots.filter(isAt(cloud)).filter(isAt(bens))
      assert.deepEqual(both, [], 'Ana’s Cloud and Ben’s have the same bots')
      if (!laptop.isOn()) return
      const { email } = Object(await laptop.ask('accounts:who').catch(() => undefined))
      const { status, message } = Object(await laptop.ask('cloud-account:state').catch(() => undefined))
      const isNobodys = status === 'signed-out' && message !== 'restoring'
      if (!email && !isNobodys) return
      for (const { domain, value } of await laptop.sessions()) {
        if (domain === new URL(garage.origin).hostname) continue
        // Steps of one seed draw the same at two places.
        const session = `${domain} ${value}`
        const whose = sessions.get(session) ?? email
        assert.equal(whose ?? 'somebody', email, `the window is signed in at ${domain}`)
        sessions.set(session, whose)
      }
      if (!email) return
      const other = email.startsWith('ana') ? bens : cloud
      // A Cloud that is deleted shows nothing to anybody.
      const { ok } = await laptop.see(`${other.origin}/api/bots`).catch(() => ({ ok: false }))
      assert.ok(!ok, `the window of ${email} is signed in at ${other.name}`)
    },
  },
  {
    name: 'only bots of whoever uses this computer work on it, and none while that is paused',
    async holds(life) {
      const { laptop, hosted, inUse } = life
      const jobs = life.jobs.splice(0)
      const { account } = Object(laptop.isOn() && (await laptop.ask('cloud-account:state').catch(() => undefined)))
      life.inUse = account?.email
      assert.deepEqual(
        jobs.filter(({ isPaused }) => isPaused),
        [],
      )
      // Who came or left meanwhile may have let them.
      if (!inUse || inUse !== life.inUse) return
      const { id } = hosted.accounts().of(inUse)
      assert.deepEqual(
        jobs.filter(({ at, whose }) => at === laptop.name && whose !== id),
        [],
        `only ${inUse} is signed in`,
      )
    },
  },
  {
    name: 'no phone comes in that was removed',
    async holds({ shutOut }) {
      for (const [computer, token] of shutOut) assert.notEqual(await byPhone(computer, token), 200)
    },
  },
  {
    name: 'what is kept on disk can be read',
    holds({ computers }) {
      for (const { file } of computers())
        for (const name of globSync('*.json', { cwd: file('') }))
          assert.doesNotThrow(() => JSON.parse(readFileSync(file(name), 'utf8')), name)
    },
  },
]

/** What a phone hears that asks for its bots; nothing where nobody answers. */
const byPhone = (computer: Computer, token: string) =>
  passUntil(computer.byPhone('/api/bots?messages=0', { headers: { authorization: `Bearer ${token}` } })).then(
    ({ status }) => status,
    () => undefined,
  )

/** The world is kind again and the person's computers stay on: everything settles, without anybody doing anything. */
export async function settlesByItself(life: Life) {
  const { cloud, acme } = life
  const computers = life.computers()
  for (const where of ['cloud', 'hosted', 'garage', 'acme'] as const) life.trouble(where)
  const restings = new Map<Computer, (string | undefined)[]>()
  const signedIn: Computer[] = []
  for (const computer of computers) {
    computer.setOnline(true)
    computer.dieAt(Number.POSITIVE_INFINITY)
    if (!computer.isOn()) await computer.start()
    // It hears from the service whether its sign-in still counts.
    await pass(10 * MINUTE)
    computer.leave()
    // Ana's bots wait for her.
    const turnToAna = () => life.turnTo(computer, (others) => others.find(({ email }) => email.startsWith('ana')))
    await turnToAna()
    // My Cloud's page may not ask. It stays open when the sign-in ends, which the list of accounts tells.
    const account = () =>
      computer.ask('cloud-account:state').catch(async () => {
        const { active } = Object(await computer.askOnSheet('accounts:list').catch(() => undefined))
        return { status: active?.signIn ? 'reauth-required' : 'connected' }
      })
    const { status: before } = Object(await account())
    const { phase = '' } = life.journal(computer)
    // What is left of an ended Cloud comes to its owner alone, and whoever shares bots has to know whether it ended.
    // Halfway to My Cloud, bots wait for her as well.
    const isAway = before === 'reauth-required' || (before === 'signed-out' && phase === 'switch')
    // While Ben alone is signed in, her move waits.
    const { email } = Object(await computer.ask('accounts:who').catch(() => undefined))
    const isBens = email === 'ben@example.com'
    const isLeft = ['switch', 'keeping', 'home-again'].includes(phase) || (!life.hasCloud() && phase === 'done')
    if (isAway || isBens || isLeft || movesIn(computer, 'bot-moves.json').length || singleMoves(computer).length) {
      const signIn = async () => {
        // Only this computer's page offers that to whoever has to sign in again.
        if (before === 'reauth-required') await computer.ask('workspaces:this-computer').catch(() => {})
        await life.signIn('ana@example.com')
        // That does nothing while Ben's account is in use.
        await life.signInBeside('ana@example.com')
        await turnToAna()
      }
      await (computer === life.laptop ? signIn() : life.atDesk(signIn))
    }
    // What waits for a sign-in or a choice waits for the person.
    const { status } = Object(await account())
    restings.set(computer, [undefined, 'done', 'back', ...(status === 'connected' ? [] : ['copy', 'wait'])])
    if (status === 'connected') signedIn.push(computer)
  }
  // Whoever wants something of a Cloud that sleeps wakes it.
  if (life.hasCloud()) await life.phone()
  const unsettled = () =>
    computers.flatMap((one) => [
      ...(restings.get(one)?.includes(life.journal(one).phase) ? [] : [`${one.name} at ${life.journal(one).phase}`]),
      ...([undefined, 'done', 'back'].includes(life.journal(one, OWN_HOME).phase)
        ? []
        : [`${one.name} on its way to Garage`]),
      ...singleMoves(one),
    ])
  const settle = async () => {
    for (let hour = 0; hour < 30 && !(hour > 0 && !unsettled().length); hour += 0.5) {
      // Also where the app has opened again by itself: bots come home to a computer that nobody uses.
      for (const one of computers) if (one.isOn()) one.leave()
      await pass(HOUR / 2)
    }
  }
  const lease = async () =>
    Object(life.hasCloud() && (await passUntil((await life.phone()).call('GET', '/api/home-lease'))).body)
  await settle()
  // The bots come home to one computer while no other one runs them.
  const { held, home } = await lease()
  const running = held && computers.find(({ name }) => name === home.computer)
  if (running && unsettled().length) {
    await running.quit()
    await settle()
    await running.start()
    await settle()
  }
  assert.deepEqual(unsettled(), [])
  const started = computers.map(
    (computer) => computer.desktop().seen.children.findLast(({ options }) => options.name === SERVER)?.options.env,
  )
  assert.ok(
    started.every((env) => env?.KIV_GROQ_API_KEY),
    'the bots have their keys',
  )

  for (const [computer, token] of life.phones)
    assert.equal(await byPhone(computer, token), 200, `a phone comes in at ${computer.name}`)

  for (const computer of signedIn) {
    const { email = '' } = Object(await computer.ask('accounts:who').catch(() => undefined))
    if (life.hasCloud() && email.startsWith('ana')) filesMet(life, computer)
  }
  const isShared = (await lease()).held === true
  for (const bot of life.bots) {
    const found = standing(life).map((place) => ({ place, stands: standsAt(place, bot) }))
    const lives = found.flatMap(({ place, stands }) => (stands === 'lives' ? place : []))
    // The person's computers and My Cloud take turns with the bots that they share: the first of them stands for all.
    // One that was signed out goes its own way.
    const sharing = lives.includes(cloud) ? [...signedIn, cloud].filter((one) => lives.includes(one as never)) : []
    const homes = lives.filter((place) => !sharing.slice(1).includes(place as never))
    const where = JSON.stringify(found.map(({ place, stands }) => [place.name, stands]))
    // What came home to one of two computers may still be looked at on the other.
    const mostHomes = 1 + (life.hasCloud() ? computers.length - signedIn.length : Number(Boolean(life.desk)))
    assert.ok(homes.length > 0 && homes.length <= mostHomes, `${bot} lives in ${homes.length} places: ${where}`)
    // Where they no longer share, each goes on with what was said to it.
    const known = (isShared ? homes : lives).map(({ dataDir }) => keptIn(dataDir))
    // Places that share a bot know the same conversations. What it writes down stays where it wrote it.
    const written = lives.map(({ dataDir }) => keptIn(dataDir))
    const wrong = life.said.filter((said) => {
      // What a bot remembers stays with the person when it moves into a team.
      if (said.id.startsWith('note') && lives.includes(acme)) return false
      const times = (said.id.startsWith('said') ? known : written).map(
        (kept) => kept.filter((id) => id === said.id).length,
      )
      return said.bot === bot && Math.max(...times) !== 1
    })
    assert.deepEqual(wrong, [], `${bot} lives at ${where}, without or twice with what was said to it`)
  }
  await routinesRun(life)
  for (const { file } of computers)
    for (const path of globSync('**/*', { cwd: file('..') }).map((path) => file(join('..', path))))
      if (statSync(path).isFile()) assert.doesNotMatch(readFileSync(path, 'latin1'), SECRET, path)
}
const SECRET = new RegExp(`(${Object.values(TOKEN_PREFIXES).join('|')})[\\w-]{20}`)

/** What the person shares is at My Cloud as they wrote it, and its bots' work is here. */
function filesMet({ cloud, hasTidied }: Life, { file, folder }: Computer) {
  const textsIn = (place: string) =>
    new Map(
      globSync('**/*.{md,txt}', { cwd: place })
        .filter((path) => !/(^|\/)\./.test(path))
        .map((path) => [path, readFileSync(join(place, path), 'utf8')]),
    )
  for (const settings of globSync(file('cloud-sync-custom/**/settings.json'))) {
    const { origin, shared, outputs } = JSON.parse(readFileSync(settings, 'utf8'))
    if (origin !== cloud.origin) continue
    for (const { id, pcPath } of shared) {
      const there = textsIn(join(cloud.dataDir, 'shared-folders/copies', String(id)))
      for (const [path, text] of textsIn(pcPath)) assert.equal(there.get(path), text, `${path} at My Cloud`)
    }
    // What was made before this computer wanted it stays there.
    const work = join(cloud.dataDir, 'task-workspaces/worker/reports')
    const made = textsIn(work)
    const isWanted = [...made.keys()].some((path) => statSync(join(work, path)).mtimeMs >= outputs.since)
    const here = [...textsIn(folder('documents')).values()]
    if (isWanted && !hasTidied) for (const text of made.values()) assert.ok(here.includes(text), `“${text}” came`)
  }
}

/** Routines are due every twenty minutes. */
const LOOK = 40 * MINUTE
/**
 * Each due time once, in one place. What My Cloud alone knows waits while a computer runs the bots that it shares, and
 * goes on as soon as that is off.
 */
async function routinesRun({ world, routines, laptop, computers }: Life) {
  const resting = computers().flatMap(besides)
  let left = routines.filter((routine) => !resting.some((place) => automationAt(place, routine)))
  for (const off of [undefined, ...computers().toReversed()]) {
    if (!left.length) return
    if (off) await off.quit()
    const since = Date.now()
    await pass(LOOK + MINUTE)
    const ran = world.runs().filter(({ what, due = 0 }) => what === 'started' && due > since && due <= since + LOOK)
    const times = (routine: string) => ran.filter(({ automation }) => automation.endsWith(routine)).length
    left = left.filter((routine) => times(routine) !== 2)
    const isAlone = computers().length === 1 && laptop.isOn()
    for (const routine of left)
      assert.ok(
        !isAlone || !automationAt(laptop, routine),
        `${routine} ran ${times(routine)} times when it was due twice`,
      )
  }
  assert.deepEqual(left, [], 'they run nowhere')
}
const automationAt = ({ dataDir }: Place, id: string) => recordIn(dataDir, 'automation', `routine:${id}`)

const places = ({ computers, cloud, garage, acme }: Life) => [
  ...computers(),
  ...computers().flatMap(besides),
  ...[cloud, garage, acme],
]
/** The workspaces beside a computer's own, where the person works on while its bots are away. They stay there. */
const besides = ({ name, dataDir }: Pick<Computer, 'name' | 'dataDir'>) =>
  globSync([`${dataDir}-clean`, `${dataDir}-profiles/*`])
    .filter((folder) => existsSync(join(folder, STORE_FILE)))
    .map((folder) => ({ name: `${name}, ${basename(folder)}`, dataDir: folder }))
/** Nobody can open a Cloud that has ended, or comes back to a home that they gave up. */
const standing = (life: Life) =>
  places(life).filter(
    (place) => (place !== life.cloud || life.hasCloud()) && (place !== life.garage || !life.gaveUpGarage),
  )

/**
 * What lies in the bots' home alone is gone with it. The automations of a computer that opens without them are the
 * person's to switch on.
 */
export function loseHome(life: Life, { automations }: { readonly automations: 'on' | 'off' }) {
  const { bots, routines, said, laptop, desk, acme } = life
  const left = standing(life)
  const on = left.filter((place) => automations === 'on' || place !== laptop)
  const homesOf = (bot: string) => left.filter((place) => ['lives', 'stopped'].includes(standsAt(place, bot)))
  // What has come to a place with half of its bot stays there unseen.
  keep(said, ({ id, bot }) => homesOf(bot).some(({ dataDir }) => keptIn(dataDir).includes(id)))
  // A computer's copy is as it was when all bots left. Only the one that took a bot on into a team knows that it did.
  keep(bots, (bot) => homesOf(bot).length === 1 || (!desk && standsAt(acme, bot) === 'lives'))
  keep(routines, (id) => on.some((place) => automationAt(place, id)?.enabled === true))
}

const keep = <Thing>(things: Thing[], isKept: (thing: Thing) => unknown) =>
  void things.splice(0, things.length, ...things.filter(isKept))

/** What a computer has now. */
export const heldAt = ({ bots, routines }: Life, place: Place): Holds => ({
  said: keptIn(place.dataDir),
  bots: bots.filter((bot) => standsAt(place, bot) === 'lives'),
  routines: routines.filter((id) => automationAt(place, id)),
})

/** A backup takes the place of all that this computer has. What other places have stays. */
export function putBack(life: Life, backup: Holds) {
  const left = [backup, ...standing(life).flatMap((place) => (place === life.laptop ? [] : heldAt(life, place)))]
  keep(life.said, ({ id }) => left.some(({ said }) => said.includes(id)))
  keep(life.bots, (id) => left.some(({ bots }) => bots.includes(id)))
  keep(life.routines, (id) => left.some(({ routines }) => routines.includes(id)))
}

/** The bots on their way by themselves that go on by themselves. */
const singleMoves = (computer: Computer) =>
  ['bot-moves.json', 'place-moves.json', 'team-moves.json']
    .flatMap((name) => movesIn(computer, name))
    .filter(({ phase, stopped, thaw }) => phase !== 'done' && (!stopped || thaw))

function movesIn({ file }: Computer, name: string): readonly Move[] {
  return existsSync(file(name)) ? JSON.parse(readFileSync(file(name), 'utf8')).moves : []
}
interface Move {
  readonly phase: string
  readonly stopped?: true
  readonly thaw?: true
}

/** Whether a bot answers at a place, or only its copy or line is there. */
export function standsAt({ dataDir }: Place, bot: string) {
  const about = recordIn(dataDir, 'bot', bot)
  if (!about) return 'unknown'
  if (existsSync(join(dataDir, 'moved.json'))) return 'stopped'
  return about.movedTo ?? 'lives'
}
type Place = Pick<ReturnType<typeof places>[number], 'dataDir'>

const recordIn = (dataDir: string, kind: string, id: string) =>
  lookIn(dataDir, 'select value from records where kind = ? and id = ?', kind, id).map(({ value }) =>
    JSON.parse(String(value)),
  )[0]

/** What was said there, and what bots wrote down, by its ids. */
function keptIn(dataDir: string): readonly string[] {
  const texts = `select id from lines where line like 'chat:%' union all select id from records where kind like 'note:%'`
  const folder = join(dataDir, 'workspaces')
  const files = existsSync(folder) ? readdirSync(folder, { recursive: true }).map((path) => basename(String(path))) : []
  return [...lookIn(dataDir, texts).map(({ id }) => String(id)), ...files]
}

function lookIn(dataDir: string, question: string, ...values: string[]) {
  const file = join(dataDir, STORE_FILE)
  if (!existsSync(file)) return []
  const db = new DatabaseSync(file, { readOnly: true })
  try {
    return db.prepare(question).all(...values)
  } finally {
    db.close()
  }
}
