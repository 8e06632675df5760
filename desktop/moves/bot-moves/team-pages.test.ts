import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openCloudAndTeam } from '../../../test/support/into-team.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { openOwnerSession } from '../../cloud/sessions/owner-session.ts'
import { createNativeText } from '../../ground/words/native-text.ts'
import { bringableBots, createKeptList } from './cloud-bots.ts'
import { type Asking, type ConfirmWords, createTeamPages } from './team-pages.ts'

async function pages(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'team-pages-'))
  const there = await openCloudAndTeam(home)
  const { world, mine, acme, atHome, connected, codes, say, start, clock } = there
  t.after(async () => {
    await clock.pass(0) // A server that is asked as it ends would tell of it at length.
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  for (const bot of [
    { id: 'atlas', name: 'Atlas' },
    { id: 'luna', name: 'Luna', chiefOfStaff: true },
    { id: 'shy', name: 'Shy', hidden: true },
    { id: 'left', name: 'Left' },
  ])
    await atHome.call('POST', '/api/bots', bot)
  for (const state of ['moving', 'moved'])
    await atHome.call('POST', '/api/bot-moves/left', { v: 1, state, team: { id: 'zeta', name: 'Zeta' } })
  const coming = { status: 'provisioning', origin: 'https://coming.test' } as const
  const teams = [...(connected.teams ?? []), { id: 'w', name: 'Waiting', role: 'member', machine: coming } as const]
  say({ ...connected, teams })

  const words = createNativeText({ saved: 'en' })
  const asked: ConfirmWords[] = []
  const readings: string[] = []
  const opened: unknown[] = []
  const answer = { yes: false, isHome: true }
  const moves = start()
  const channels = createTeamPages({
    moves,
    state: () => ({ ...connected, teams }),
    openMyCloud() {
      readings.push('My Cloud')
      const grant = async () => {
        codes.push('list')
        return { origin: mine.origin, code: mine.admit() }
      }
      return answer.isHome ? openOwnerSession({ origin: mine.origin, grant }, { fetch: world.fetch, clock }) : undefined
    },
    async confirm(words) {
      asked.push(words)
      return answer.yes
    },
    openTeam: (team) => opened.push(team),
    clock,
    t: words.t,
  })
  const ask = async (from: Partial<Asking>, name: string, ...given: unknown[]) =>
    channels[`cloud-send:${name}` as keyof typeof channels]({ page: undefined, origin: undefined, ...from }, ...given)
  const cloud = { page: 'cloud', origin: mine.origin } as const
  return { ...there, ask, cloud, team: { origin: acme.origin }, moves, words, asked, readings, opened, answer }
}

test('a team’s own page brings a bot in by its id alone, and only when the person agrees', async (t) => {
  const { ask, team, codes, asked, answer, moves, words, readings, clock, mine } = await pages(t)
  const list = await ask(team, 'team-bring')
  assert.deepEqual(list, {
    team: { id: 'acme', name: 'Acme', ready: true },
    bots: [
      { id: (list as { bots: { id: string }[] }).bots[0]?.id, name: 'Zelk', stays: 'default' },
      { id: 'atlas', name: 'Atlas' },
      { id: 'luna', name: 'Luna', stays: 'chief' },
    ],
  })
  assert.deepEqual(await ask({ origin: 'https://other.test' }, 'team-bring'), { bots: [] })
  assert.deepEqual(await ask({ page: 'local' }, 'team-bring'), { bots: [] })

  const twice = [ask(team, 'team-bring-move', 'atlas'), ask(team, 'team-bring-move', 'atlas')]
  assert.deepEqual(await Promise.all(twice), Array(2).fill({ started: false, move: null }))
  assert.deepEqual(codes, ['list'], 'one reading for all of it')
  assert.deepEqual([asked[0]?.message, asked[0]?.buttons], ['Move Atlas to Acme?', ['Move to Acme', 'Cancel']])
  assert.match(asked[0]?.detail ?? '', /what Atlas remembers, your connections, and Zelk.*no way back/s)
  for (const bot of ['luna', 'left', 'nobody'])
    await assert.rejects(ask(team, 'team-bring-move', bot), { message: 'Choose one of your bots to move.' })
  for (const from of [{}, { origin: 'https://coming.test' }])
    await assert.rejects(ask(from, 'team-bring-move', 'atlas'), /^Error: Open the team/)
  assert.equal(asked.length, 1)

  words.set('pt-br')
  answer.yes = true
  assert.partialDeepStrictEqual(await ask(team, 'team-bring-move', 'atlas'), {
    started: true,
    move: { bot: { id: 'atlas', name: 'Atlas' }, phase: 'moving' },
  })
  assert.deepEqual([asked[1]?.message, asked[1]?.buttons], ['Mover Atlas para Acme?', ['Mover para Acme', 'Cancelar']])
  assert.partialDeepStrictEqual(await ask(team, 'team-bring-status'), { team: { id: 'acme' } })
  assert.equal(await ask({ origin: 'https://coming.test' }, 'team-bring-status'), null)

  mine.wish({ wishes: [{ at: 'GET /api/bots', answer: { status: 503 } }] })
  const read = readings.length
  await assert.rejects(ask(team, 'team-bring-move', 'atlas'), { message: 'O Cloud não respondeu.' })
  assert.deepEqual(await ask(team, 'team-bring'), { team: { id: 'acme', name: 'Acme', ready: true }, bots: [] })
  assert.equal(readings.length, read + 1, 'it rests after a failure')
  await clock.pass(120_000)
  await ask(team, 'team-bring')
  assert.equal(readings.length, read + 2)
  await moves.close()
})

test('a team’s page that asks on and on leaves the person the codes that open their Clouds', async () => {
  const clock = createMadeUpClock()
  let codes = 0
  const bots = createKeptList(async () => [`${++codes}`], clock)
  for (let seconds = 0; seconds < 600; seconds += 10) {
    await bots.get()
    await clock.pass(10_000)
  }
  assert.equal(codes, 5)
  await clock.pass(1_200_000)
  await bots.get()
  await clock.pass(30_000)
  assert.deepEqual(await bots.get(), ['7'], 'the next one to ask hears of new bots soon')
})

test('My Cloud’s own page starts a move at once; other pages can’t, and each hears why in its own way', async (t) => {
  const { ask, cloud, team, opened, asked, moves } = await pages(t)
  const acme = { id: 'acme', name: 'Acme', ready: true }
  assert.deepEqual(await ask(cloud, 'teams'), { teams: [acme, { id: 'w', name: 'Waiting', ready: false }] })
  assert.deepEqual(await ask({ page: 'local' }, 'teams'), { teams: [] })
  for (const name of ['team-move', 'team-move-coded', 'team-retry', 'team-open'])
    await assert.rejects(ask(team, name, 'atlas', 'acme', 'Atlas'), {
      message: `cloud-send:${name} is only available on My Cloud in this app`,
    })
  await assert.rejects(ask(cloud, 'team-move', 'atlas', 'zeta', ''), { message: "You're not in that team." })
  const refused = { code: 'notABot', params: {}, message: 'Choose one of your bots to move.' }
  assert.deepEqual(await ask(cloud, 'team-move-coded', '../atlas', 'acme', ''), { refused })

  const line = { bot: { id: 'atlas', name: 'Atlas' }, team: { id: 'acme', name: 'Acme' }, phase: 'moving' }
  assert.deepEqual(await ask(cloud, 'team-move-coded', 'atlas', 'acme', ' Atlas '), { view: line })
  const params = { bot: 'Atlas', team: 'Acme' }
  const elsewhere = { code: 'movingElsewhere', params, message: 'Atlas is moving to Acme.' }
  assert.deepEqual(await ask(cloud, 'team-move-coded', 'atlas', 'w', 'Atlas'), { refused: elsewhere })
  assert.equal(asked.length, 0, 'its own page has asked')
  await ask(cloud, 'team-open', 'acme')
  assert.deepEqual(opened, [{ id: 'acme', name: 'Acme' }])
  await moves.close()
})

test('the last bot stays, whatever is hidden or has left', () => {
  const bots = [{ id: 'a', name: 'A' }, { id: 'b', name: 'B', movedTo: 'x' }, { id: 'c d', name: 'C' }, { id: 'e' }]
  assert.deepEqual(bringableBots({ bots: [...bots, { id: 'f', name: 'F', hidden: true }] }), [
    { id: 'a', name: 'A', stays: 'last' },
  ])
  assert.deepEqual(bringableBots({ bots: 'none' }), [])
})
