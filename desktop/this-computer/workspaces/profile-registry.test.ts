import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { createProfileRegistry, MAX_PROFILES, profileName } from './profile-registry.ts'

let folder: string
let file: string
let registry: ReturnType<typeof createProfileRegistry>
const ids = () => registry.list().map(({ id }) => id)
const store = (...profiles: unknown[]) => writeFileSync(file, JSON.stringify({ v: 1, profiles }))
const reserved = 'This Mac'

beforeEach(() => {
  const dataDir = join(mkdtempSync(join(tmpdir(), 'registry-')), 'data')
  folder = `${dataDir}-profiles`
  file = join(folder, 'profiles.json')
  registry = createProfileRegistry({ dataDir: () => dataDir, now: () => 1000, random: () => 'f00d42' })
})

test('a name is one line of forty characters', () => {
  const cases: [unknown, string | null][] = [
    ['  Work \n stuff  ', 'Work stuff'],
    ['\u0007Bell\u0085\u3000x', 'Bell x'],
    ['🐝'.repeat(60), '🐝'.repeat(40)],
    [`${'a'.repeat(39)} b`, 'a'.repeat(39)],
    [' \t ', null],
    [42, null],
  ]
  for (const [typed, name] of cases) assert.equal(profileName(typed), name)
})

test('reading writes nothing, and the first change writes this computer’s own workspace down before it', () => {
  assert.deepEqual(registry.list(), [{ id: 'default', name: null, color: null, createdAt: 1000 }])
  assert.throws(() => readdirSync(folder), { code: 'ENOENT' })
  mkdirSync(join(folder, 'default'), { recursive: true })
  const born = Math.round(statSync(join(folder, 'default')).birthtimeMs)

  const work = { id: 'work', name: 'Work', color: 'rose', createdAt: 1000 }
  assert.deepEqual(registry.create({ name: '  Work  ', color: 'rose' }), { ok: true, profile: work })
  const own = { id: 'default', name: null, color: null, createdAt: born }
  assert.equal(readFileSync(file, 'utf8'), JSON.stringify({ v: 1, profiles: [own, work] }))
  assert.equal(statSync(file).mode & 0o777, 0o600)
  assert.deepEqual(readdirSync(folder).sort(), ['default', 'profiles.json'])
})

test('a name is used once, whatever its case, and an id is for life', () => {
  registry.create({ name: 'Work' })
  const refused = (name: unknown) => registry.create({ name, reserved })
  assert.deepEqual(
    [refused('work'), refused('this mac'), refused(' ')],
    [
      { ok: false, error: 'taken' },
      { ok: false, error: 'taken' },
      { ok: false, error: 'name' },
    ],
  )
  assert.deepEqual(registry.rename('work', 'WORK', reserved), { ok: true })
  assert.deepEqual(registry.rename('work', reserved, reserved), { ok: false, error: 'taken' })
  assert.deepEqual(registry.rename('work', ''), { ok: false, error: 'name' })
  assert.deepEqual(registry.rename('gone', 'x'), { ok: false, error: 'gone' })
  assert.deepEqual(registry.rename('default', 'Home', reserved), { ok: true })
  assert.deepEqual(registry.rename('work', reserved, reserved), { ok: true })
  registry.recolor('work', 'violet')
  assert.equal(registry.get('work')?.color, 'violet')
  registry.recolor('work', 'a colour')
  assert.deepEqual(registry.get('work'), { id: 'work', name: reserved, color: null, createdAt: 1000 })
  assert.deepEqual([registry.recolor('gone', null).ok, registry.get('gone')], [false, null])
})

test('a new workspace never gets a folder that is there already', () => {
  mkdirSync(join(folder, 'personal'), { recursive: true })
  const idOf = (name: string) => {
    const made = registry.create({ name })
    return made.ok && made.profile.id
  }
  const cases = { 'Café ☕': 'cafe', 工作: 'w-f00d42', Personal: 'personal-f00d42', Default: 'default-f00d42' }
  for (const [name, id] of Object.entries(cases)) assert.equal(idOf(name), id)
  assert.equal(idOf(`${'x'.repeat(39)}-`), 'x'.repeat(39))
})

test('a removed workspace stays removed, this computer’s own too', () => {
  for (const name of ['a', 'b', 'c']) registry.create({ name })
  assert.deepEqual([registry.remove('b'), registry.remove('b'), ids()], [true, false, ['default', 'a', 'c']])
  for (const id of ids()) registry.remove(id)
  assert.deepEqual(ids(), [])
})

test('there are twenty at most', () => {
  for (let made = 1; made < MAX_PROFILES; made += 1) assert.ok(registry.create({ name: `n${made}` }).ok)
  assert.deepEqual([registry.create({ name: 'more' }), ids().length], [{ ok: false, error: 'full' }, 20])
})

test('of a file edited by hand only what names a folder counts, and the old one is kept beside', () => {
  mkdirSync(folder)
  store(
    { id: '../x' },
    { id: 'work', name: 7, color: 'red', createdAt: 1.5 },
    { id: 'work', name: 'B' },
    { id: 'W' },
    null,
  )
  assert.deepEqual(registry.list(), [{ id: 'work', name: null, color: null, createdAt: 1000 }])
  writeFileSync(file, `\uFEFF${JSON.stringify({ profiles: [{ id: 'a', name: ' A ' }] })}`)
  assert.equal(registry.get('a')?.name, 'A')
  registry.create({ name: 'B' })
  assert.deepEqual([ids(), readdirSync(folder)], [['a', 'b'], ['profiles.json']])

  writeFileSync(file, '{"v":1,"profi')
  assert.deepEqual(ids(), ['default'])
  registry.create({ name: 'C' })
  assert.deepEqual(ids(), ['default', 'c'])
  assert.equal(readFileSync(`${file}.kept-1000`, 'utf8'), '{"v":1,"profi')
})

test('a change that can’t be saved fails and changes nothing', () => {
  registry.create({ name: 'A' })
  mkdirSync(`${file}.${process.pid}.tmp`)
  assert.throws(() => registry.create({ name: 'B' }), { code: 'EISDIR' })
  assert.deepEqual(ids(), ['default', 'a'])
})
