import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { StatementSync } from 'node:sqlite'
import { Killed, mayChange, never, program } from './programs.ts'

type Some = Record<string, (...values: unknown[]) => unknown>
const { setImmediate } = globalThis

/** Each needs room on the disk. */
const GROWS = ['writeFile', 'appendFile', 'copyFile', 'cp', 'write', 'writev']
const WRITES = [
  ...GROWS,
  ...['mkdir', 'mkdtemp', 'rename', 'rm', 'unlink', 'link', 'symlink', 'chmod', 'truncate', 'utimes', 'rmdir'],
]

/** What an open file does, and what does it at once. */
const HANDLE = {
  ...{ readFile: 'readFile', writeFile: 'writeFile', appendFile: 'appendFile', read: 'read', write: 'write' },
  ...{ stat: 'fstat', chmod: 'fchmod', truncate: 'ftruncate', sync: 'fsync', datasync: 'fdatasync', close: 'close' },
}

/**
 * The disk, which does everything in the order in which it was asked, the same each time. A program's own files are the
 * disk's: what a killed one still wants to write never gets there.
 */
export function makeUpDisk() {
  const [now, later] = [fs as unknown as Some, fs.promises as unknown as Some]
  /** Texts are read over and over, also those that aren't there, and seldom change. */
  const texts = new Map<string, () => unknown>()
  for (const what of WRITES) {
    const name = `${what}Sync`
    const real = now[name]
    if (!real) continue
    now[name] = (...values) => {
      if (!mayChange(`${name} ${values[0]}`)) throw new Killed('killed')
      if (GROWS.includes(what) && program()?.diskFull?.())
        throw Object.assign(new Error(`ENOSPC: no space left on device, ${what}`), { code: 'ENOSPC', errno: -28 })
      if (what !== 'mkdir') texts.clear()
      return real(...values)
    }
  }
  const read = now.readFileSync as (...values: unknown[]) => unknown
  now.readFileSync = (path, how) => {
    if (how !== 'utf8' || typeof path !== 'string') return read(path, how)
    const text = texts.get(path) ?? readOnce(path)
    texts.set(path, text)
    return text()
  }
  function readOnce(path: string): () => unknown {
    try {
      const text = read(path, 'utf8')
      return () => text
    } catch (error) {
      return () => {
        throw error
      }
    }
  }
  const atOnce = (name: string) => now[`${name}Sync`]

  for (const name of Object.keys(later)) {
    const run = atOnce(name)
    if (run && name !== 'opendir') later[name] = (...values) => inTurn(() => run(...values))
  }
  later.open = (...values) =>
    inTurn(() => {
      const fd = fs.openSync(...(values as Parameters<typeof fs.openSync>))
      const does = Object.entries(HANDLE).map(([name, at]) => [
        name,
        (...more: unknown[]) => inTurn(() => atOnce(at)?.(fd, ...more)),
      ])
      const handle = Object.fromEntries(does)
      return { fd, ...handle, [Symbol.asyncDispose]: handle.close }
    })
  now.openAsBlob = (path) => inTurn(() => new Blob([fs.readFileSync(String(path))]))
  // Streams ask these.
  for (const name of ['open', 'close', 'read', 'write', 'writev', 'fsync', 'fstat']) {
    const run = atOnce(name)
    now[name] = (...values) => {
      const done = values.pop() as (error: unknown, answer?: unknown, bytes?: unknown) => void
      // Those that read or write tell of their bytes as well.
      inTurn(() => run?.(...values)).then((answer) => process.nextTick(done, null, answer, values[1]), done)
    }
  }
  // Nobody could tell when the last of what it says has come.
  Object.assign(process.getBuiltinModule('node:child_process'), {
    execFile: (command: string, args: readonly string[], ...more: (() => void)[]) =>
      void inTurn(() => spawnSync(command, args)).then(more.at(-1)),
  })
  syncBuiltinESMExports()

  const { run } = StatementSync.prototype
  StatementSync.prototype.run = function (...values: unknown[]) {
    if (!mayChange('database')) throw new Killed('killed')
    return run.apply(this, values as Parameters<typeof run>)
  }
}

async function inTurn<Answer>(run: () => Answer): Promise<Answer> {
  await new Promise((next) => setImmediate(next))
  if (program()?.alive === false) return never()
  try {
    return run()
  } catch (error) {
    return error instanceof Killed ? never() : Promise.reject(error)
  }
}
