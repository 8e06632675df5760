import { globSync, readFileSync } from 'node:fs'
import { dirname, join, normalize } from 'node:path'

/** The wings of the app from the ground up. Each may import those before it, types included, and none behind it. */
const WINGS = [
  'ground',
  'pages',
  'this-computer',
  'app',
  'places',
  'cloud',
  'moves',
  'viewers',
  'files-sync',
  'lending',
  'phone',
  'organization',
  'talk',
  'launchers',
  'presence',
  'wiring',
]

const root = join(import.meta.dirname, '..')
const files = globSync(['{companion,computer-driver,desktop,platform}/**/*.{js,ts}', 'server/**/*.ts'], { cwd: root })
const imports = new Map(files.map((file) => [file, importsOf(file)]))

const upward = files.flatMap((file) => {
  const from = wingOf(file)
  const above = (imports.get(file) ?? []).filter((target) => from !== undefined && (wingOf(target) ?? -1) > from)
  return above.map((target) => `${file} imports ${target}, which stands above it.`)
})
const unknown = files
  .filter((file) => /^desktop\/[^/]+\//.test(file) && wingOf(file) === -1)
  .map((file) => `${file} stands in no wing. Their order is in scripts/check-imports.ts.`)
/** Programs of their own, which share nothing with the app but what lies under both. */
const PROGRAMS = /^(companion|computer-driver)\//
const entangled = files
  .filter((file) => PROGRAMS.test(file) && !file.endsWith('.test.ts'))
  .flatMap((file) => (imports.get(file) ?? []).map((target) => [file, target] as const))
  .filter(([, target]) => /^(desktop\/(?!ground\/)|server\/)/.test(target))
  .map(([file, target]) => `${file} imports ${target}, but is a program of its own.`)
const problems = [...upward, ...unknown, ...entangled, ...circles()]
for (const problem of problems) console.error(problem)
process.exitCode = problems.length > 0 ? 1 : 0

/** Where a file stands in the order; undefined for those outside of all wings, which may import any. */
function wingOf(file: string): number | undefined {
  const [top, wing, ...rest] = file.split('/')
  return top === 'desktop' && rest.length > 0 ? WINGS.indexOf(wing as string) : undefined
}

function importsOf(file: string): string[] {
  const text = readFileSync(join(root, file), 'utf8')
  const paths = text.matchAll(/\b(?:from|import)\s*\(?\s*'(\.[^']+)'/g)
  return [...paths].map(([, path]) => normalize(join(dirname(file), path as string)))
}

/** Files that need each other, by whatever way: none of them can be read first. */
function circles(): string[] {
  const found: string[] = []
  const done = new Set<string>()
  const visit = (file: string, way: readonly string[]) => {
    const at = way.indexOf(file)
    if (at >= 0) found.push(`These import each other in a circle: ${[...way.slice(at), file].join(' → ')}`)
    if (at >= 0 || done.has(file)) return
    for (const target of imports.get(file) ?? []) visit(target, [...way, file])
    done.add(file)
  }
  for (const file of files) visit(file, [])
  return found
}
