import type { BigIntStats } from 'node:fs'
import * as v from 'valibot'

/** What tells one state of a file from any other. The app's server checks the driver by the same eight. */
const KEYS = ['dev', 'ino', 'uid', 'gid', 'mode', 'size', 'mtimeNs', 'ctimeNs'] as const

export type FileIdentity = Readonly<Record<(typeof KEYS)[number], string>>

const form = v.strictObject(v.entriesFromList(KEYS, v.string()))

export const identityOf = (found: BigIntStats) =>
  Object.fromEntries(KEYS.map((key) => [key, String(found[key])])) as FileIdentity

export const isSameFile = (one: unknown, other: unknown): boolean =>
  v.is(form, one) && v.is(form, other) && KEYS.every((key) => one[key] === other[key])
