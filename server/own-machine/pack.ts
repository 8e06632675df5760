import { execFileSync } from 'node:child_process'
import { cpSync, globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { stripTypeScriptTypes } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'

const PROJECT = fileURLToPath(new URL('../../', import.meta.url))
const IMPORTED = /(?<=\b(?:from|import)\s*\(?\s*)'([^']+)'/g

/**
 * Makes the server's package, as plain JavaScript: Node.js takes no types from packages. One that is broken ends as soon as
 * it starts.
 */
export function packServer(version: string, { isBroken = false } = {}): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'package-'))
  const into = join(folder, 'package/dist-server')
  const put = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  const done = new Set<string>()

  /** Takes a file along, with all that it imports. */
  function take(path: string) {
    if (done.has(path)) return
    done.add(path)
    const source = readFileSync(join(PROJECT, path), 'utf8')
    const text = stripTypeScriptTypes(source).replace(IMPORTED, (quoted, name: string) => {
      if (name === 'valibot') return `'${relative(dirname(path), 'valibot.js')}'`
      if (!name.startsWith('.')) return quoted
      take(join(dirname(path), name))
      return quoted.replace(/\.ts'$/, ".js'")
    })
    put(join(into, path.replace(/\.ts$/, '.js')), text)
  }

  try {
    for (const path of ['server/own-machine/serve.ts', ...globSync('server/place/rows/*.ts', { cwd: PROJECT })])
      if (!path.endsWith('.test.ts')) take(path)
    cpSync(fileURLToPath(import.meta.resolve('valibot')), join(into, 'valibot.js'))
    cpSync(join(PROJECT, 'server/pages'), join(into, 'server/pages'), { recursive: true })
    const start = isBroken ? `throw new Error('this version is broken')` : `import './server/own-machine/serve.js'`
    put(join(into, 'marlzelk.js'), `${start}\n`)
    put(join(folder, 'package/package.json'), JSON.stringify({ name: 'marlzelk', version, type: 'module' }, null, 2))
    return execFileSync('tar', ['-czf', '-', '-C', folder, 'package'], { maxBuffer: 2 ** 28 })
  } finally {
    rmSync(folder, { recursive: true })
  }
}
