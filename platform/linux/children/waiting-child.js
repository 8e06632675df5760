// @ts-check
import { pathToFileURL } from 'node:url'

// What a child runs that was started ahead: its program comes with the first message, and finds all as if it had been
// started by itself. Later messages wait until the program listens.
process.once('message', (/** @type {import('./child-ahead.ts').Program} */ { entry, args, env }) => {
  for (const name of Object.keys(process.env)) if (!(name in env)) delete process.env[name]
  Object.assign(process.env, env)
  process.argv.splice(1, process.argv.length, entry, ...args)
  import(pathToFileURL(entry).href)
})
