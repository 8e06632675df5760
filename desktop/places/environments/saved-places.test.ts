import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createPlaceTitle } from '../rows/place-title.ts'
import { createPlaceOnScreen } from '../switching/place-on-screen.ts'
import { withActive, withPlaceName } from './edits.ts'
import { createEnvironmentsFile } from './environments-file.ts'
import { createSavedPlaces } from './saved-places.ts'

const localOrigin = 'http://127.0.0.1:8799'
const cab = { id: 'cab', kind: 'remote', name: 'Cab', origin: 'https://cab.example' }
let folder: string
let path: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'saved-'))
  path = join(folder, 'environments.json')
})

function start(activeId: string, environments: object[] = [cab]) {
  writeFileSync(path, JSON.stringify({ version: 2, environments, activeId }))
  const lines: string[] = []
  const log = (line: string) => void lines.push(line)
  const did: string[] = []
  const places = createSavedPlaces({
    file: createEnvironmentsFile({ path, log }),
    homeFolder: folder,
    afterChange: [
      {
        name: 'menu',
        run() {
          throw new Error('no menu yet')
        },
      },
      { name: 'title', run: () => did.push(places.current().activeId) },
    ],
    log,
  })
  const saved = () => JSON.parse(readFileSync(path, 'utf8')).activeId
  const breakFile = () => mkdirSync(`${path}.${process.pid}.tmp`)
  return { places, lines, log, did, saved, breakFile }
}

test('a change holds once it is saved, whatever fails after it; one that can’t be saved changes nothing', () => {
  const { places, lines, did, saved, breakFile } = start('local')
  places.persistEnvironments(withActive(places.current(), 'cab'))
  assert.deepEqual([saved(), did, lines], ['cab', ['cab'], ['menu: no menu yet']])
  const before = places.current()
  breakFile()
  assert.throws(() => places.persistEnvironments(withActive(before, 'local')), { code: 'environments-save-failed' })
  assert.deepEqual([places.current(), did], [before, ['cab']])
})

test('a launch starts on the folder on screen, and on this computer’s own when that is gone', async () => {
  const work = (dataDir: string) => start('w', [{ id: 'w', kind: 'local', dataDir }]).places
  assert.deepEqual(await work(folder).bootFolder('/own'), { dataDir: folder })
  assert.deepEqual(await start('cab').places.bootFolder('/own'), { dataDir: '/own' })

  const gone = join(folder, 'gone')
  const places = work(gone)
  assert.deepEqual(await places.bootFolder('/own'), { dataDir: '/own', missingDir: gone })
  places.stayHere()
  assert.deepEqual([await places.bootFolder('/own'), places.current().environments.length], [{ dataDir: '/own' }, 1])
})

test('a folder that the app made is found where the person’s home is now, and one beside it stays as it is', async () => {
  const work = join(folder, '.marlzelk-work')
  mkdirSync(work)
  const saved = ['/home/ana/.marlzelk-work', '/disk/.marlzelk-work', '/home/ana/.marlzelk-gone', '/home/ana/work']
  const { places } = start(
    '0',
    saved.map((dataDir, id) => ({ id: `${id}`, kind: 'local', dataDir })),
  )
  assert.deepEqual(await places.bootFolder('/own'), { dataDir: work })
  const now = places.current().environments.map((entry) => 'dataDir' in entry && entry.dataDir)
  assert.deepEqual(now, [work, ...saved.slice(1)])
})

test('a server that fails gives the window back to this computer, even when that can’t be saved', () => {
  const { places, lines, breakFile } = start('cab')
  const opened: string[] = []
  const openLocalPage = () => opened.push('local')
  const place = createPlaceOnScreen({ places, takesFailure: () => false, openLocalPage })
  assert.deepEqual([place.remote()?.name, place.savedOrigins()], ['Cab', [cab.origin]])
  breakFile()
  place.showThisComputer()
  assert.deepEqual([place.remote(), opened], [undefined, ['local']])
  assert.match(lines.join(), /not saved/)
})

test('only this computer’s own page may name the window', async () => {
  const { places } = start('local')
  const { openPage, shell, inside } = createMemoryShell()
  const page = await openPage(`${localOrigin}/`)
  const window = shell.windows.holding(page)
  assert.ok(window)
  const title = createPlaceTitle({
    places,
    companion: () => undefined,
    cloudHome: () => undefined,
    mainWindow: () => window,
    t: englishText.t,
  })
  title.install(window)
  inside(page).setTitle('Chat with Ember')
  assert.equal(window.title(), 'Chat with Ember')
  title.clicked('local')
  inside(page).setTitle('Chat with Zelk')
  title.clicked(undefined)
  assert.equal(window.title(), 'Chat with Zelk')

  places.persistEnvironments(withActive(places.current(), 'cab'))
  title.renew()
  inside(page).setTitle('Your bank')
  assert.equal(window.title(), 'Marlzelk — Cab (cab.example)')
  places.persistEnvironments(withPlaceName(places.current(), 'cab', 'Mini') ?? places.current())
  inside(page).setTitle('Your bank')
  assert.equal(window.title(), 'Marlzelk — Mini (cab.example)')
})
