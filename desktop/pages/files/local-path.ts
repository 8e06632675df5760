import { constants } from 'node:fs'
import nodePath from 'node:path'

/** How paths are spelled on one system. */
export type PathRules = typeof nodePath

const SCHEME = /^[a-z][a-z0-9+.-]+:/i // One letter and a colon is a drive.

/** Makes an `open` fail where the last part of the path is a link. Windows has no such flag. */
export const NO_LINK = constants.O_NOFOLLOW ?? 0

/** A network share or a Windows device: merely looking at one can send the person's sign-in to its owner. */
export const isNetworkPath = (path: string) => /^[\\/]{2}/.test(path)

/** The place on this computer's own disk that a text names, in its normal form. Judged without looking at any disk. */
export function localTarget(text: unknown, rules: PathRules = nodePath): string | undefined {
  if (typeof text !== 'string' || text.includes('\0') || SCHEME.test(text)) return undefined
  const isLocal = (path: string) => !isNetworkPath(path) && rules.isAbsolute(path)
  if (!isLocal(text)) return undefined
  const path = rules.normalize(text)
  return isLocal(path) ? path : undefined
}
