import { globSync } from 'node:fs'
import { join } from 'node:path'
import { suite } from 'node:test'

/**
 * Has the tests of a folder share this process, since loading the app's code anew for each file takes longer than most of
 * them. What a module remembers may be from another file's tests.
 */
export function testTogether(folder: string, { but = [] }: { but?: readonly string[] } = {}) {
  const files = globSync('**/*.test.ts', { cwd: folder, exclude: but }).sort()
  // Loaded inside of its suite, a file keeps its hooks to itself.
  for (const file of files) suite(file, () => import(join(folder, file)).then(() => {}))
}
