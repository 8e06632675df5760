// @ts-check
import { spawnSync } from 'node:child_process'
import { readFileSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'

/** Up to the first number that isn't 0, the versions of a package fit each other. */
const LINE = /^(0\.)*\d+/

/**
 * Fetches the packages that an update of the app can't do without, as `npm start` does: started by its icon, it would end.
 * `fetched`: there are new ones. `older`: some are of before, and do until the person has time for others. `missing`: there
 * is nothing in place of some, and it can't start. On any other day it only looks how old two files are.
 * @param {{ root: string, env: NodeJS.ProcessEnv }} needs
 */
export function fetchNewPackages({ root, env }) {
  const lacks = lacking(root)
  if (lacks !== 'needed') return lacks
  spawnSync(setUp(root), { env, stdio: 'inherit' })
  if (lacking(root) !== 'needed') return 'fetched'
  const [wanted, found] = filesOf(root).map(packagesIn)
  return Object.keys(wanted['']?.dependencies ?? {}).every((name) => found[`node_modules/${name}`])
    ? undefined
    : 'missing'
}

/** @param {string} root */
export const setUp = (root) => join(root, 'scripts/setup')

/**
 * What the app needs, and what there is.
 * @param {string} root
 */
const filesOf = (root) => [join(root, 'package-lock.json'), join(root, 'node_modules/.package-lock.json')]

/** @param {string} root */
function lacking(root) {
  const files = filesOf(root)
  const [lock, installed] = files.map((file) => statSync(file, { throwIfNoEntry: false }))
  // Unpacked, an update has the time at which it was made. This one says when it came.
  if (!lock || !installed || lock.ctimeMs <= installed.mtimeMs) return undefined
  const [wanted, found] = files.map(packagesIn)
  const others = Object.entries(wanted).filter(
    ([name, { version, dev, optional }]) => name && !dev && !optional && found[name]?.version !== version,
  )
  if (!others.length) return undefined
  if (lock.mtimeMs <= installed.mtimeMs) touch(root)
  const fits = others.every(([name, { version }]) => LINE.exec(found[name]?.version)?.[0] === LINE.exec(version)?.[0])
  return fits ? 'older' : 'needed'
}

/**
 * The set-up goes by how old it is.
 * @param {string} root
 */
function touch(root) {
  try {
    utimesSync(join(root, 'package-lock.json'), new Date(), new Date())
  } catch {
    // Whoever can't change it can't change the packages either.
  }
}

/** @param {string} file */
function packagesIn(file) {
  try {
    return JSON.parse(readFileSync(file, 'utf8')).packages ?? {}
  } catch {
    return {} // A power cut can leave a new file empty.
  }
}
