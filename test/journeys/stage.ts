import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { takeShortcuts } from '../support/shortcuts.ts'
import { answerLocally } from './local-sockets.ts'
import { makeUpChance } from './made-up-chance.ts'
import { makeUpDisk } from './made-up-disk.ts'
import { makeUpTime } from './made-up-time.ts'
import { program } from './programs.ts'

// Whoever imports this gets it before the app and the places load, which take some of it as they find it.
makeUpTime()
makeUpChance()
makeUpDisk()
answerLocally()
takeShortcuts()
// Each launch of an app listens for this process's end.
process.setMaxListeners(0)
// An app ends where something fails that nobody expected. Here it would take the whole world along, and nobody be told.
const { on } = process
process.on = (event: string, run: (...values: unknown[]) => void) =>
  event.startsWith('uncaughtException') && program() ? process : on.call(process, event, run)

/** The first life must find everything loaded, as the ones after it do. */
const root = join(import.meta.dirname, '../..')
const loadedLater = globSync('desktop/**/*.ts', { cwd: root, exclude: ['**/*.test.ts'] })
  .map((file) => pathToFileURL(join(root, file)))
  .flatMap((file) =>
    readFileSync(file, 'utf8')
      .matchAll(/\bimport\('(.+?)'\)/g)
      .map(([, name = '']) => new URL(name, file).href)
      .toArray(),
  )
const rows = globSync(['server/{place,hosted,organization}/rows/*.ts', 'server/organization/*.ts'], {
  cwd: root,
  exclude: ['**/*.test.ts'],
})
for (const module of [...loadedLater, ...rows.map((file) => pathToFileURL(join(root, file)).href)]) await import(module)
