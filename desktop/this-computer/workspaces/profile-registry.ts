import { randomBytes } from 'node:crypto'
import { lstatSync, statSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import { jsonFile, keepOldFile } from '../../ground/json-file.ts'
import { CLOUD_SWATCHES, type CloudSwatch } from '../../ground/saved-places/swatches.ts'
import { DEFAULT_PROFILE, PROFILE_ID, profileDir, profilesDir } from './folders.ts'

const PROFILES_FILE = 'profiles.json'
/** In characters, as a person counts them. */
const PROFILE_NAME_LIMIT = 40
/** This computer's own counted. A file edited by hand may list more. */
export const MAX_PROFILES = 20

interface ProfileEntry {
  /** Its folder's name, for life. */
  readonly id: string
  readonly name: string | null
  readonly color: CloudSwatch | null
  readonly createdAt: number
}
type ProfileRefusal = 'name' | 'taken' | 'full' | 'gone'
type Refused<Error extends ProfileRefusal> = { readonly ok: false; readonly error: Error }

export type ProfileRegistry = ReturnType<typeof createProfileRegistry>

const swatch = v.fallback(v.nullable(v.picklist(CLOUD_SWATCHES)), null)
const savedDocument = v.object({ profiles: v.array(v.unknown()) })
const savedEntry = v.object({
  id: v.pipe(v.string(), v.regex(PROFILE_ID)),
  name: v.fallback(v.pipe(v.unknown(), v.transform(profileName)), null),
  color: swatch,
  createdAt: v.fallback(v.nullable(v.pipe(v.number(), v.safeInteger())), null),
})

/** A name as the person typed it, on one line; null when nothing is left. */
export function profileName(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const line = value.replace(/[\p{Cc}\s]+/gu, ' ').trim()
  return [...line].slice(0, PROFILE_NAME_LIMIT).join('').trimEnd() || null
}

/**
 * This computer's workspaces as the person named them, in the rail's order. The file is read at each question, so that
 * an edit by hand counts at once. Without one there is this computer's own workspace alone, which the first change
 * writes down too.
 */
export function createProfileRegistry({
  dataDir,
  now = Date.now,
  random = () => randomBytes(3).toString('hex'),
}: {
  /** This computer's own data folder. */
  dataDir: () => string
  now?: () => number
  random?: () => string
}) {
  const path = () => join(profilesDir(dataDir()), PROFILES_FILE)
  const list = () => read().profiles
  const get = (id: string) => list().find((entry) => entry.id === id) ?? null

  return {
    list,
    get,
    /** `reserved` is what this computer's own workspace is called while it has no name. */
    create({
      name: typed,
      color = null,
      reserved = null,
    }: {
      name: unknown
      color?: unknown
      reserved?: string | null
    }): { readonly ok: true; readonly profile: ProfileEntry } | Refused<'name' | 'taken' | 'full'> {
      const { profiles, whole } = read()
      const name = profileName(typed)
      if (!name) return { ok: false, error: 'name' }
      if (isTaken(profiles, name, reserved)) return { ok: false, error: 'taken' }
      if (profiles.length >= MAX_PROFILES) return { ok: false, error: 'full' }
      const profile = { id: idFor(name, profiles), name, color: v.parse(swatch, color), createdAt: now() }
      write([...profiles, profile], whole)
      return { ok: true, profile }
    },
    rename(
      id: string,
      typed: unknown,
      reserved: string | null = null,
    ): { readonly ok: true } | Refused<'gone' | 'name' | 'taken'> {
      const { profiles, whole } = read()
      const others = profiles.filter((entry) => entry.id !== id)
      if (others.length === profiles.length) return { ok: false, error: 'gone' }
      const name = profileName(typed)
      if (!name) return { ok: false, error: 'name' }
      if (isTaken(others, name, reserved)) return { ok: false, error: 'taken' }
      write(
        profiles.map((entry) => (entry.id === id ? { ...entry, name } : entry)),
        whole,
      )
      return { ok: true }
    },
    recolor(id: string, value: unknown): { readonly ok: true } | Refused<'gone'> {
      const { profiles, whole } = read()
      if (!profiles.some((entry) => entry.id === id)) return { ok: false, error: 'gone' }
      const color = v.parse(swatch, value)
      write(
        profiles.map((entry) => (entry.id === id ? { ...entry, color } : entry)),
        whole,
      )
      return { ok: true }
    },
    /** Takes its name and colour away. */
    renew(id: string) {
      const { profiles, whole } = read()
      const fresh = { id, name: null, color: null, createdAt: now() }
      write(
        profiles.map((entry) => (entry.id === id ? fresh : entry)),
        whole,
      )
    },
    /** Takes it off the list; its folder stays. */
    remove(id: string): boolean {
      const { profiles, whole } = read()
      const others = profiles.filter((entry) => entry.id !== id)
      if (others.length === profiles.length) return false
      write(others, whole)
      return true
    },
  }

  /** `whole` is false when the file holds something that wasn't understood. */
  function read(): { profiles: readonly ProfileEntry[]; whole: boolean } {
    try {
      const stored = v.parse(savedDocument, jsonFile(path()).read()).profiles
      const known = stored.flatMap((element) => {
        const { success, output } = v.safeParse(savedEntry, element)
        return success ? [{ ...output, createdAt: output.createdAt ?? now() }] : []
      })
      const profiles = known.filter(({ id }, at) => known.findIndex((entry) => entry.id === id) === at)
      return { profiles, whole: profiles.length === stored.length }
    } catch (error) {
      const own = { id: DEFAULT_PROFILE, name: null, color: null, createdAt: firstOpened() }
      return { profiles: [own], whole: (error as NodeJS.ErrnoException).code === 'ENOENT' }
    }
  }

  function firstOpened(): number {
    try {
      return Math.round(statSync(profileDir(dataDir(), DEFAULT_PROFILE)).birthtimeMs) || now()
    } catch {
      return now()
    }
  }

  /** What wasn't understood may name workspaces that are still on the disk, so the old file is kept beside. */
  function write(profiles: readonly ProfileEntry[], whole: boolean) {
    const file = path()
    if (!whole) keepOldFile(file, now())
    jsonFile(file).write({ v: 1, profiles })
  }

  /** A folder that somebody left there is never given to a new workspace. */
  function idFor(name: string, profiles: readonly ProfileEntry[]): string {
    const isUsed = (id: string) =>
      id === DEFAULT_PROFILE ||
      profiles.some((entry) => entry.id === id) ||
      lstatSync(profileDir(dataDir(), id), { throwIfNoEntry: false }) !== undefined
    const slug = slugOf(name)
    if (slug && !isUsed(slug)) return slug
    for (;;) {
      const id = `${slug || 'w'}-${random()}`
      if (!isUsed(id)) return id
    }
  }
}

const slugOf = (name: string) =>
  name
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, 40)
    .replace(/-$/, '')

function isTaken(profiles: readonly ProfileEntry[], name: string, reserved: string | null): boolean {
  const shown = ({ id, name }: ProfileEntry) => name ?? (id === DEFAULT_PROFILE ? reserved : null)
  return profiles.some((entry) => shown(entry)?.toLocaleLowerCase() === name.toLocaleLowerCase())
}
