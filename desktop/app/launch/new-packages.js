// @ts-check
import { spawnSync } from 'node:child_process'
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Fetches the packages that an update of the app needs, as `npm start` does: started by its icon, it would end without
 * them. Answers whether there are new ones. On any other day it only looks how old two files are.
 * @param {{ root: string, env: NodeJS.ProcessEnv }} needs
 */
export function fetchNewPackages({ root, env }) {
  if (!lacksPackages(root)) return false
  spawnSync(join(root, 'scripts/setup'), { env, stdio: 'inherit' })
  return !lacksPackages(root)
}

/** @param {string} root */
function lacksPackages(root) {
  const files = [join(root, 'package-lock.json'), join(root, 'node_modules/.package-lock.json')]
  const [changed = 0, installed = 0] = files.map((file) => statSync(file, { throwIfNoEntry: false })?.mtimeMs)
  if (!installed || changed <= installed) return false
  const [wanted, found] = files.map(packagesIn)
  return Object.entries(wanted).some(
    ([name, { version, dev, optional }]) => name && !dev && !optional && found[name]?.version !== version,
  )
}

/** @param {string} file */
function packagesIn(file) {
  try {
    return JSON.parse(readFileSync(file, 'utf8')).packages ?? {}
  } catch {
    return {} // A power cut can leave a new file empty.
  }
}
