// @ts-check
import { spawnSync } from 'node:child_process'
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'

/** Up to the first number that isn't 0, the versions of a package fit each other. */
const LINE = /^(0\.)*\d+/

/**
 * Fetches the packages that an update of the app can't do without, as `npm start` does: started by its icon, it would end.
 * `fetched`: there are new ones. `older`: some are of before, and do until the person has time for others. On any other day
 * it only looks how old two files are.
 * @param {{ root: string, env: NodeJS.ProcessEnv }} needs
 */
export function fetchNewPackages({ root, env }) {
  const lacks = lacking(root)
  if (lacks !== 'needed') return lacks
  spawnSync(setUp(root), { env, stdio: 'inherit' })
  return lacking(root) === 'needed' ? undefined : 'fetched'
}

/** @param {string} root */
export const setUp = (root) => join(root, 'scripts/setup')

/** @param {string} root */
function lacking(root) {
  const files = [join(root, 'package-lock.json'), join(root, 'node_modules/.package-lock.json')]
  const [changed = 0, installed = 0] = files.map((file) => statSync(file, { throwIfNoEntry: false })?.mtimeMs)
  if (!installed || changed <= installed) return undefined
  const [wanted, found] = files.map(packagesIn)
  const others = Object.entries(wanted).filter(
    ([name, { version, dev, optional }]) => name && !dev && !optional && found[name]?.version !== version,
  )
  const fits = others.every(([name, { version }]) => LINE.exec(found[name]?.version)?.[0] === LINE.exec(version)?.[0])
  if (!fits) return 'needed'
  return others.length ? 'older' : undefined
}

/** @param {string} file */
function packagesIn(file) {
  try {
    return JSON.parse(readFileSync(file, 'utf8')).packages ?? {}
  } catch {
    return {} // A power cut can leave a new file empty.
  }
}
