import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { RememberedPlace } from './home-places.ts'
import type { ServerReopened } from './reopen-server.ts'
import { openStartPlace } from './start-place.ts'

const team: RememberedPlace = { team: 't', name: 'Crew', origin: 'https://crew.example' }
const ownCloud: RememberedPlace = { cloud: 'c' }
const server: RememberedPlace = { server: 's' }
const work: RememberedPlace = { profile: 'work' }

interface World {
  last?: RememberedPlace
  /** Whether My Cloud runs, or nothing while nobody is signed in. */
  cloudRuns?: boolean | undefined
  home?: 'cloud' | 'computer'
  /** The bots moved to a Cloud that nobody here can reach. */
  clean?: boolean
  /** The place that is still listed and running, or a workspace that opens. */
  opens?: readonly (RememberedPlace | 'default')[]
  server?: ServerReopened | Error
  withoutProfiles?: boolean
  /** The person chooses a place during this step. */
  choosesAt?: string
}

async function launch(world: World) {
  const { cloudRuns, home = 'cloud', clean = false, opens = [], choosesAt } = { cloudRuns: true, ...world }
  const did: string[] = []
  const lines: string[] = []
  let last = world.last
  const step = (name: string) => void did.push(name)
  const profiles = {
    async open(id: string) {
      step(`open ${id}`)
      if (choosesAt === `open ${id}`) return undefined
      return opens.includes(id === 'default' ? id : work)
    },
  }
  const went = await openStartPlace({
    home: {
      async refresh() {
        step('refresh')
        return { kind: home, clean }
      },
      async show() {
        step('show')
      },
      opensNow: (place) =>
        cloudRuns === undefined ? undefined : place === 'cloud' ? cloudRuns : opens.includes(place),
    },
    places: {
      remembered: () => last,
      remember(place) {
        last = place
      },
    },
    profiles: world.withoutProfiles ? undefined : profiles,
    async server(id) {
      step(`server ${id}`)
      if (world.server instanceof Error) throw world.server
      return world.server
    },
    personChose: () => choosesAt !== undefined && did.includes(choosesAt),
    log: (line) => lines.push(line),
  })
  return { went, did: did.slice(1).join(', '), kept: last !== undefined, lines }
}

test('the place on screen last opens again, and nothing else before it', async () => {
  const cases: [World, went: string, did: string][] = [
    [{}, 'home', 'show'],
    [{ last: work, opens: [work] }, 'remembered', 'open work'],
    [{ last: team, opens: [team] }, 'remembered', 'show'],
    [{ last: ownCloud, opens: [ownCloud] }, 'remembered', 'show'],
    [{ last: server, server: true }, 'remembered', 'server s'],
    [{ last: server, server: true, cloudRuns: undefined, home: 'computer' }, 'remembered', 'server s'],
    [{ last: work, opens: [work], cloudRuns: undefined, home: 'computer' }, 'remembered', 'open work'],
  ]
  for (const [world, went, did] of cases) {
    const start = await launch(world)
    assert.deepEqual([start.went, start.did, start.kept, start.lines], [went, did, world.last !== undefined, []])
  }
})

test('a place that can’t open gives way to My Cloud, else to this computer, and isn’t tried again', async () => {
  const asleep = { last: work, cloudRuns: false }
  const cases: [World, went: string, did: string, kind: string][] = [
    [{ last: work }, 'cloud', 'open work, show', 'profile'],
    [{ last: team }, 'cloud', 'show', 'team'],
    [{ last: ownCloud }, 'cloud', 'show', 'cloud'],
    [{ last: server, server: false }, 'cloud', 'server s, show', 'server'],
    [{ last: server, server: new Error('no disk') }, 'cloud', 'server s, show', 'server'],
    [{ last: work, cloudRuns: undefined, home: 'computer' }, 'cloud', 'open work, show', 'profile'],
    [{ ...asleep, opens: ['default'] }, 'this-mac', 'open work, open default', 'profile'],
    [asleep, 'cloud', 'open work, open default, show', 'profile'],
    [{ ...asleep, opens: ['default'], home: 'computer' }, 'cloud', 'open work, show', 'profile'],
    [{ ...asleep, last: { profile: 'default' }, withoutProfiles: true }, 'cloud', 'show', 'profile'],
  ]
  for (const [world, went, did, kind] of cases) {
    const start = await launch(world)
    assert.deepEqual([start.went, start.did, start.kept], [went, did, false])
    assert.equal(start.lines.at(-1), `start: the place open last time can't open now (${kind}); My Cloud instead`)
  }
})

test('home opens instead where the person must sign in first, and only this computer’s own server is forgotten', async () => {
  const signedOut = { cloudRuns: undefined }
  const cases: [World, did: string, kept: boolean][] = [
    [{ ...signedOut, last: work, opens: [work] }, 'show', true],
    [{ ...signedOut, last: work, opens: [work], home: 'computer', clean: true }, 'show', true],
    [{ ...signedOut, last: team, opens: [team], home: 'computer' }, 'show', true],
    [{ ...signedOut, last: server, server: false }, 'server s, show', true],
    [{ ...signedOut, last: server, server: 'sign-in' }, 'server s, show', true],
    [{ last: server, server: 'sign-in', home: 'computer' }, 'server s, show', true],
    [{ last: server, server: 'cut off' }, 'server s, show', true],
    [{ last: server, server: 'own' }, 'server s, show', false],
  ]
  for (const [world, did, kept] of cases) {
    const start = await launch(world)
    assert.deepEqual([start.went, start.did, start.kept], ['home', did, kept])
  }
})

test('the window stays where the person took it meanwhile, and what is remembered stays too', async () => {
  const cases: [World, did: string][] = [
    [{ last: work, opens: [work], choosesAt: 'refresh' }, ''],
    [{ last: work, choosesAt: 'open work' }, 'open work'],
    [{ last: server, server: false, choosesAt: 'server s' }, 'server s'],
  ]
  for (const [world, did] of cases) {
    const start = await launch(world)
    assert.deepEqual([start.went, start.did, start.kept], ['chosen', did, true])
  }
  const later = await launch({ last: work, cloudRuns: false, choosesAt: 'open default' })
  assert.deepEqual([later.went, later.did], ['chosen', 'open work, open default'])
})
