import assert from 'node:assert/strict'
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Chance } from '../chance.ts'
import type { Life } from '../life.ts'
import { pass, passUntil } from '../made-up-time.ts'
import { type Happening, isOff, isOn, openSettings } from './happening.ts'

const REPORTS = ['report.md', 'draft.md', 'sub/table.txt']
const NAMES = ['plan.md', 'notes/plan.md', 'Brief.txt', 'café.txt', 'sub/deep/x.txt']

/** Where the person keeps what their bots may read. */
const projectOf = ({ laptop }: Life) => laptop.folder('home/Project')
const hasProject = (life: Life) => existsSync(projectOf(life))
/** Whatever the person finds there, their bots' work included. */
const filesIn = (folder: string) =>
  globSync('**/*.{md,txt}', { cwd: folder })
    .filter((path) => !/^\.|\/\./.test(path))
    .sort()
    .map((path) => join(folder, path))
const theirFiles = (life: Life) => [projectOf(life), life.laptop.folder('documents')].flatMap(filesIn)

function put(life: Life, path: string, text: string) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  // Each a little later than the one before, as on a disk of this world's.
  life.count += 1
  const now = Date.now() / 1_000 + life.count / 1_000_000
  utimesSync(path, now, now)
}
/** All texts are as long as each other. */
const newText = (life: Life, by: string) => `${by} ${String(life.count).padStart(6, '0')}`

function save(life: Life, path: string, how: 'in place' | 'through a second file') {
  const text = newText(life, 'Ana')
  // A bot's, which is the person's from now on.
  if (existsSync(path) && !life.wrote.has(path)) life.hasTidied = true
  const draft = how === 'in place' ? path : join(dirname(path), '.draft')
  put(life, draft, text)
  if (draft !== path) renameSync(draft, path)
  life.wrote.set(path, text)
}

const someFile = (life: Life, { one }: Chance) =>
  one([...theirFiles(life), ...NAMES.map((name) => join(projectOf(life), name))])
const botsWork = ({ cloud }: Life, name: string) => join(cloud.dataDir, 'task-workspaces/worker/reports', name)
const how = ({ one }: Chance) => one(['in place', 'through a second file'] as const)

/** Says something to a bot of My Cloud. Answers with what it says. */
async function tell(life: Life, text: string): Promise<string> {
  const phone = await life.phone()
  const ask = async (method: string, route: string, body?: object) =>
    Object((await passUntil(phone.call(method, route, body))).body)
  const [bot] = (await ask('GET', '/api/bots?messages=0')).bots
  const { threadId } = await ask('POST', `/api/bots/${bot.id}/messages`, { text })
  await pass(60_000)
  const { messages } = await ask('GET', `/api/threads/${threadId}/messages`)
  return messages.at(-1).text
}

/** What happens to files on both sides, and in between. */
export const FILES: readonly Happening[] = [
  {
    name: 'shares a folder',
    weight: 4,
    can: isOn,
    async run(life, chance) {
      const folder = projectOf(life)
      if (!hasProject(life)) for (const name of NAMES) save(life, join(folder, name), how(chance))
      await openSettings(life)
      const [found] = Object((await life.laptop.ask('files:check', [folder]).catch(() => [])) ?? [])
      if (found?.token) void life.laptop.askAside('files:share', found.token)
      await pass(60_000)
    },
  },
  {
    name: 'saves a file',
    weight: 5,
    can: hasProject,
    run: (life, chance) => save(life, someFile(life, chance), how(chance)),
  },
  {
    name: 'saves a file in the middle of the app’s work',
    weight: 3,
    can: (life) => isOn(life) && hasProject(life),
    async run(life, chance) {
      const [path, manner] = [someFile(life, chance), how(chance)]
      life.laptop.meanwhile(chance.upTo(60), () => save(life, path, manner))
      await pass(chance.between(1, 10) * 60_000)
      // It did too little for that.
      life.laptop.meanwhile(Number.POSITIVE_INFINITY, () => {})
    },
  },
  {
    name: 'saves a bot’s report just as a newer one comes',
    weight: 3,
    can: isOn,
    async run(life, chance) {
      const { laptop } = life
      const name = chance.one(REPORTS)
      const [here, manner] = [laptop.folder(`documents/Zelk/Bot/Conversation/${name}`), how(chance)]
      put(life, botsWork(life, name), newText(life, 'Bot'))
      laptop.meanwhile(chance.upTo(8), () => save(life, here, manner))
      await pass(6 * 60_000)
      laptop.meanwhile(Number.POSITIVE_INFINITY, () => {})
    },
  },
  {
    name: 'gives a file another name',
    weight: 2,
    can: hasProject,
    run(life, { one }) {
      const path = one(theirFiles(life))
      if (!path) return
      const renamed = path.replace(/(\w+)\.(\w+)$/, (_, stem, ending) => `${stem}${life.count}.${ending}`)
      renameSync(path, renamed)
      life.hasTidied = true
      // A bot may have made something of it.
      if (life.wrote.has(path)) life.wrote.set(renamed, readFileSync(renamed, 'utf8'))
      life.wrote.delete(path)
    },
  },
  {
    name: 'removes a file, and perhaps brings it back',
    weight: 2,
    can: hasProject,
    async run(life, { one, between }) {
      const path = one(theirFiles(life))
      if (!path) return
      const [text, isTheirs] = [readFileSync(path, 'utf8'), life.wrote.has(path)]
      rmSync(path)
      life.hasTidied = true
      life.wrote.delete(path)
      await pass(between(0, 20) * 60_000)
      if (one([true, false]) || existsSync(path)) return
      put(life, path, text)
      if (isTheirs) life.wrote.set(path, text)
    },
  },
  {
    name: 'removes all files of a folder, and says what is to become of them',
    weight: 1,
    can: (life) => isOn(life) && hasProject(life),
    async run(life, { one }) {
      const gone = filesIn(projectOf(life)).map((path) => ({ path, text: life.wrote.get(path) }))
      for (const { path } of gone) {
        rmSync(path)
        life.wrote.delete(path)
      }
      await pass(6 * 60_000)
      await openSettings(life)
      const state = Object(await life.laptop.ask('files:state').catch(() => undefined))
      const [folder] = state.shared ?? []
      if (folder?.status !== 'confirm-deletes') return
      const [back] = gone
      if (back?.text !== undefined && one([true, false])) {
        put(life, back.path, back.text)
        life.wrote.set(back.path, back.text)
      }
      const there = filesIn(join(life.cloud.dataDir, 'shared-folders/copies', folder.id))
      const removes = one([true, false])
      void life.laptop.askAside('files:deletes', folder.id, removes)
      await pass(60_000)
      if (!removes)
        assert.deepEqual(
          there.filter((path) => !existsSync(path)),
          [],
          'My Cloud was to keep them',
        )
    },
  },
  {
    name: 'a bot writes a report in My Cloud',
    weight: 4,
    run(life, { one }) {
      put(life, botsWork(life, one(REPORTS)), newText(life, 'Bot'))
    },
  },
  {
    name: 'a bot removes its report',
    weight: 1,
    run: (life) => rmSync(botsWork(life, 'report.md'), { force: true }),
  },
  {
    name: 'what the person shares is lent for editing, as by a move',
    weight: 2,
    can: (life) => isOff(life) && existsSync(life.laptop.file('computer-sharing.json')),
    run({ laptop }) {
      const file = laptop.file('computer-sharing.json')
      writeFileSync(file, readFileSync(file, 'utf8').replaceAll('"write":false', '"write":true'))
    },
  },
  {
    name: 'bots change the copies of lent folders while the app is closed',
    weight: 4,
    can: (life) => isOff(life) && life.hasCloud() && hasProject(life),
    async run(life, { one, between }) {
      for (let count = between(1, 4); count > 0; count -= 1) {
        const name = `Project/${one(NAMES)}`
        const text = newText(life, 'Bot')
        life.count += 1
        const read = await tell(life, `read ${name}`)
        if (/when it is back/.test(await tell(life, `write ${name} ${text}`))) life.changed.push({ name, read, text })
      }
    },
  },
  {
    name: 'a bot changes what the person shares',
    weight: 2,
    run(life, { one }) {
      const copies = filesIn(join(life.cloud.dataDir, 'shared-folders/copies'))
      if (copies.length) put(life, one(copies), newText(life, 'Bot'))
    },
  },
]
