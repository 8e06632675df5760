// @ts-check
import { registerHooks } from 'node:module'

// Loaded into an app under test before its own code, which has no such switch. Plain JavaScript, as the app's entry.

/** @type {import('./app.ts').Waits} */
const waits = JSON.parse(process.env.SHORTER_WAITS ?? '{}')

registerHooks({
  load(url, context, next) {
    const loaded = next(url, context)
    const [, shorter] = Object.entries(waits).find(([file]) => url.endsWith(`/${file}`)) ?? []
    if (!shorter) return loaded
    let source = String(loaded.source)
    for (const [name, ms] of Object.entries(shorter)) {
      const line = new RegExp(`^((export )?const ${name} =) [\\d_]+$`, 'm')
      if (!line.test(source)) throw new Error(`${url} has no ${name} to make shorter`)
      source = source.replace(line, `$1 ${ms}`)
    }
    return { ...loaded, source }
  },
})
