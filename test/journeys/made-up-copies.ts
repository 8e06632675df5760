import { registerHooks } from 'node:module'

const COPY = 'await backup(opened(), ownFile(path))'

// Imported before what keeps databases. Node.js says of all other work that it still goes on, but not of a copy of one: so
// here nothing else happens meanwhile.
registerHooks({
  load(url, context, next) {
    const loaded = next(url, context)
    if (!url.endsWith('/server/workspace/store.ts')) return loaded
    const source = String(loaded.source)
    if (!source.includes(COPY)) throw new Error('databases are copied in another way now')
    return { ...loaded, source: source.replace(COPY, 'store.copyReadable(path)') }
  },
})
