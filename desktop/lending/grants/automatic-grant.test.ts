import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SharedFolder } from '../job.ts'
import { automaticGrant, lendsAsWanted } from './automatic-grant.ts'
import type { Grant } from './grant.ts'

const folder = (path: string, write = false): SharedFolder => ({ id: `id of ${path}`, name: path, path, write })

test('a Cloud keeps what it was lent, has the home folder first, and gets a new grant only when something changes', () => {
  const home = { ...folder('/home', true), home: true as const }
  const kept = Array.from({ length: 20 }, (_, at) => folder(`/${at}`))
  const projects = [folder('/0', true), folder('/new', true)]
  const about = { screen: false, terminal: true, chrome: false }
  const { folders } = automaticGrant({ kept, home, projects, ...about })
  assert.deepEqual(
    [folders.length, folders[0], folders[1], folders.at(-1)],
    [20, home, { ...folder('/0'), write: true }, folder('/18')],
  )
  const own = { ...folder('/home'), id: 'known to bots' }
  assert.deepEqual(automaticGrant({ kept: [own], home, ...about }).folders, [{ ...own, write: true, home: true }])

  const wanted = automaticGrant({ kept: [folder('/a'), folder('/b')], home, ...about })
  const cloud = { accountId: 'ada', origin: 'https://cloud.example' }
  const grant: Grant = { id: 'g1', enabled: true, sessionId: null, environmentId: null, cloud, ...wanted }
  // Neither ids nor the order of folders matter to what is lent.
  const same = { ...wanted, folders: wanted.folders.toReversed().map((one) => ({ ...one, id: 'another' })) }
  assert.equal(lendsAsWanted(grant, same), true)
  const others: Partial<Grant>[] = [
    { terminal: false },
    { computer: true },
    { chrome: true },
    { internet: undefined },
    { enabled: false },
    { cloud: undefined },
    { folders: wanted.folders.slice(1) },
    { folders: wanted.folders.map((one) => ({ ...one, write: true })) },
  ]
  for (const other of others) assert.equal(lendsAsWanted({ ...grant, ...other }, wanted), false, JSON.stringify(other))
})
