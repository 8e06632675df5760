import assert from 'node:assert/strict'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { test } from 'node:test'
import { togetherComputer } from './joined-workspace.ts'
import { createMadeUpList } from './made-up-list.ts'

const REFUSED = { message: "The switch's file is not one this app can change." }

test('the switch is off until this computer’s page has said that it is on, and the notice stays due until closed', async (t) => {
  const { together, facts, file, clock, seen } = await createMadeUpList(t)
  const { other, ...told } = together.state('computer')
  assert.deepEqual(told, {
    v: 1,
    available: true,
    on: false,
    here: 'computer',
    commands: false,
    notice: true,
    profileHome: true,
  })
  assert.equal(other, null)
  assert.deepEqual([together.switchedOff(), together.chosen(), seen.changes], [true, undefined, 0])
  assert.equal(together.noticeShown('cloud'), false)
  assert.equal(file.text(), undefined)

  assert.equal(together.noticeShown('computer'), true)
  assert.deepEqual(file.read(), { v: 1, noticed: { a1: clock.now() } })
  assert.equal(statSync(file.path).mode & 0o777, 0o600)
  const { on, notice, home } = together.state('computer')
  assert.deepEqual([on, notice, home, together.chosen()], [true, true, 'cloud', undefined])
  assert.equal(together.state('cloud').notice, undefined)

  facts.account = 'a2'
  assert.deepEqual([together.on(), together.state('computer').notice], [false, true], 'each account by itself')
  facts.account = undefined
  assert.equal(together.noticeShown('computer'), false)

  facts.account = 'a1'
  together.noticeDone('cloud')
  assert.equal(together.state('computer').notice, true)
  together.noticeDone('computer')
  assert.deepEqual(
    [together.state('computer').notice, together.on(), together.noticeShown('computer')],
    [undefined, true, false],
  )
})

test('a choice is the account’s for good; one from before there were accounts was everybody’s', async (t) => {
  const { together, facts, file } = await createMadeUpList(t, {})
  file.write({ v: 1, on: true, later: { x: 1 } })
  assert.deepEqual([together.chosen(), together.state('computer').notice], [true, undefined])
  together.set('cloud', false)
  assert.deepEqual(file.read(), { v: 1, on: false, later: { x: 1 }, choices: { a1: false } })
  facts.account = 'a2'
  assert.deepEqual([together.chosen(), together.state('computer').notice], [undefined, true])
  assert.throws(() => together.set('cloud', true), { message: "Turn this on from this computer's page." })
  together.set('computer', true)
  facts.account = 'a1'
  assert.deepEqual([together.chosen(), together.on()], [false, false])
  assert.deepEqual(file.read().choices, { a1: false, a2: true })
})

test('commands are lent only where Settings here say so, and only as the switch really goes on', async (t) => {
  let lent = 0
  const lending = { commands: () => undefined, turnedOn: () => void lent++ }
  const { together, facts } = await createMadeUpList(t, { lending })
  together.set('computer', true, { listOnly: true })
  together.set('computer', true)
  together.set('computer', false)
  assert.equal(lent, 0)
  together.set('computer', true)
  assert.equal(lent, 1)
  facts.account = undefined
  together.set('computer', true)
  assert.equal(lent, 1, 'with nobody signed in it stays off')
})

test('a file that holds no JSON gives way only to Settings, and is kept; any other is left alone', async (t) => {
  const broken = '{"v":1,"on":tr'
  const { together, file } = await createMadeUpList(t)
  file.write(broken)
  assert.deepEqual(
    [together.on(), together.switchedOff(), together.state('computer').notice],
    [false, false, undefined],
  )
  assert.throws(() => together.set('computer', true, { listOnly: true }), REFUSED)
  assert.equal(together.noticeShown('computer'), false)
  together.noticeDone('computer')
  assert.equal(file.text(), broken)

  together.set('computer', true)
  assert.deepEqual(file.read(), { v: 1, on: true, choices: { a1: true } })
  const [kept = '', ...more] = readdirSync(dirname(file.path)).filter((name) => name.includes('.unreadable-'))
  assert.deepEqual([readFileSync(`${dirname(file.path)}/${kept}`, 'utf8'), more], [broken, []])

  for (const foreign of ['{"v":3,"on":true}', '[]', '"on"']) {
    const later = await createMadeUpList(t)
    later.file.write(foreign)
    assert.throws(() => later.together.set('computer', false), REFUSED)
    assert.deepEqual([later.file.text(), later.together.on(), later.together.switchedOff()], [foreign, false, false])
  }
})

test('a file that is busy is read again at the next need, and a choice that can’t be saved is not made', async (t) => {
  let busy = true
  const file = {
    read() {
      if (busy) throw Object.assign(new Error('busy'), { code: 'EBUSY' })
      return { v: 1, on: true }
    },
    write() {
      throw new Error('the disk is full')
    },
    backup: () => assert.fail('copied'),
  }
  const { together } = await createMadeUpList(t, { file })
  assert.deepEqual([together.on(), together.switchedOff()], [false, false])
  assert.throws(() => together.set('computer', true), REFUSED)
  busy = false
  assert.equal(together.on(), true)
  assert.throws(() => together.set('computer', false), { message: 'the disk is full' })
  assert.equal(together.on(), true)
})

test('only a workspace beside bots that left this computer joins My Cloud', () => {
  const home = { cloudHome: true, ownHome: false, frozen: false, profile: 'work' as string | undefined }
  const cases: [facts: Partial<typeof home>, key: string | undefined][] = [
    [{}, 'profile:work'],
    [{ cloudHome: false, frozen: true }, 'profile:work'],
    [{ cloudHome: false }, undefined],
    [{ ownHome: true }, undefined],
    [{ profile: undefined }, undefined],
  ]
  for (const [facts, key] of cases) assert.equal(togetherComputer({ ...home, ...facts }), key)
})

test('the person’s arrangement is one for both pages, and the last word for a bot counts where it stands', async (t) => {
  const { together, facts, file, seen } = await createMadeUpList(t)
  const nova = { key: 'cloud:nova', section: 'Finance', after: 'computer:ledger' }
  const scout = { key: 'cloud:scout', section: '', after: null }
  assert.deepEqual(together.arrange('computer', [nova]), [], 'off')
  together.set('computer', true)
  const refused = [
    { ...scout, key: 'scout' },
    { ...scout, key: 's1234567:scout' },
    { ...nova, section: '\u0007' },
    { ...scout, after: scout.key },
    { key: 'cloud:x', section: '' },
    'text',
  ]
  assert.deepEqual(together.arrange('cloud', [{ ...nova, extra: 1 }, scout, ...refused]), [nova, scout])
  const { changes } = seen
  assert.deepEqual(together.arrange('computer', [nova]), [nova, scout])
  assert.equal(seen.changes, changes, 'it stood there already')

  const many = Array.from({ length: 3_000 }, (_, at) => ({ ...scout, section: at % 2 ? 'Finance' : '\0landing' }))
  const last = { ...scout, section: 'Finance' }
  assert.deepEqual(together.arrange('computer', many), [nova, last])
  const moved = { ...nova, after: null }
  assert.deepEqual(together.arrange('cloud', [moved]), [last, moved])
  assert.deepEqual(together.state('cloud').arranged, [last, moved])
  together.set('computer', false)
  assert.deepEqual([together.state('computer').arranged, file.read().arranged], [undefined, { a1: [last, moved] }])
  facts.account = 'a2'
  together.set('computer', true)
  assert.deepEqual(together.state('computer').arranged, [])
})
