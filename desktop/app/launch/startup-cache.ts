import * as v from 'valibot'
import { jsonFile, replaceFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { recordFile, textOf } from './last-run-version.ts'

const record = v.object({
  version: v.pipe(
    v.string(),
    v.transform((version) => version.slice(0, 256)),
  ),
})

/** The version of the app that ran last; none on a first launch. */
export function readLastRunVersion(userData: string): string | undefined {
  try {
    return v.parse(record, jsonFile(recordFile(userData)).read()).version
  } catch {
    return undefined // Missing or damaged.
  }
}

/** False when it couldn't be written. */
export function rememberLastRunVersion(userData: string, version: string): boolean {
  try {
    replaceFile(recordFile(userData), textOf(version))
    return true
  } catch {
    return false
  }
}

/** Whether a version starts with the pages that another one left in the cache, and why. */
function startupCacheEvictionDecision({
  currentVersion,
  persistedVersion,
}: {
  currentVersion: string
  persistedVersion: string | undefined
}) {
  if (!currentVersion) return { evict: false, reason: 'unknown-version' }
  if (persistedVersion === undefined) return { evict: true, reason: 'no-persisted-version' }
  if (persistedVersion === currentVersion) return { evict: false, reason: 'same-version' }
  return { evict: true, reason: 'version-change' }
}

/**
 * Clears the cache when a version runs for the first time: an earlier one may have kept answers there that another
 * person's sign-in must not see. Only a clear that succeeded is remembered. Never fails.
 */
export async function evictStartupCacheOnce({
  userData,
  currentVersion,
  clearCache,
  log,
}: {
  userData: string
  currentVersion: string
  clearCache: () => Promise<void>
  log: Log
}) {
  const persistedVersion = readLastRunVersion(userData)
  const decision = startupCacheEvictionDecision({ currentVersion, persistedVersion })
  const { evict, reason } = decision
  if (!evict) return { ...decision, cleared: false, remembered: reason === 'same-version' }
  try {
    await clearCache()
  } catch (error) {
    log(`startup HTTP cache clear failed (${reason}): ${(error as Error).message}`)
    return { ...decision, cleared: false, remembered: false }
  }
  log(`startup HTTP cache cleared (${reason}: ${persistedVersion ?? 'unknown'} -> ${currentVersion})`)
  const remembered = rememberLastRunVersion(userData, currentVersion)
  if (!remembered) log('could not record the last-run version; the startup cache clear will repeat next launch')
  return { ...decision, cleared: true, remembered }
}
