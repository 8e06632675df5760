import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import * as v from 'valibot'
import { whole } from '../../cloud/clouds/forms.ts'
import { keepOldFile, removeDrafts, replaceFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { RecordMaps, SendRecord } from './send-record.ts'
import {
  isMapName,
  isValueName,
  MAPS,
  type RecordEntry,
  readEntry,
  written,
  writtenEntry,
} from './send-record-forms.ts'

const document = v.object({
  /** Counts how often the changes beside the file went into it, so that none goes in twice. */
  folds: v.fallback(whole(0, Number.MAX_SAFE_INTEGER), 0),
  clouds: v.looseObject({}),
})
/** Asked for next: if the power goes as well, it must be known that this may have happened. */
const BEFORE_THEIR_REQUEST: readonly (keyof RecordMaps)[] = ['creating', 'unfinished', 'handedEvents']

export const realFiles = {
  /** Begins a file anew, or adds to it. */
  write(path: string, text: string, { anew, flush }: { anew: boolean; flush: boolean }) {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    writeFileSync(path, text, { mode: 0o600, flag: anew ? 'w' : 'a', flush })
  },
  replace: (path: string, text: string) => replaceFile(path, text),
  remove: (path: string) => rmSync(path, { force: true }),
}
export type RecordFiles = typeof realFiles

/** Text of this length takes some 20 ms to make and write. */
const BIG = 1_000_000

type Change = readonly [cloud: string, name: string, key: string | null, value?: unknown]

/**
 * What sends remember, in one file for all Clouds that they go to. Changes are lines in a second file beside it until
 * `fold`, so that none costs more for what else is kept.
 */
export function createSendRecords({
  path,
  log,
  now = Date.now,
  files = realFiles,
}: {
  readonly path: string
  readonly log: Log
  readonly now?: () => number
  readonly files?: RecordFiles
}) {
  const changes = `${path}.changes`
  let clouds: Map<string, RecordEntry> | undefined
  let folds = 0
  /** Something was there that could not be understood. */
  let strange = false
  /** No line could tell of the next change. */
  let whole = false
  /** Whether the lines there are changes of this very file. */
  let begun = false
  /** Lines that could not be written yet. */
  let owed = ''
  const size = { file: 0, changes: 0 }
  /** Changes that are written together; whether one of them must be flushed. */
  let together: { flush: boolean } | undefined

  return {
    /** What is kept of the Cloud at an address. */
    cloud(origin: string): SendRecord {
      return {
        all: (name) => entry(origin).maps[name],
        get: (name, key) => entry(origin).maps[name].get(key),
        put(name, key, value) {
          const map = entry(origin).maps[name]
          if (value === undefined ? !map.delete(key) : map.get(key) === value) return
          if (value !== undefined) map.set(key, value)
          add([origin, name, key, written(value)], value !== undefined && BEFORE_THEIR_REQUEST.includes(name))
        },
        value: (name) => entry(origin).values[name],
        set(name, value) {
          entry(origin).values[name] = value
          add([origin, name, null, value])
        },
        atOnce(work) {
          if (together) return work()
          const changes = { flush: false }
          together = changes
          try {
            work()
          } finally {
            together = undefined
            if (owed) save(changes.flush)
          }
        },
      }
    },

    /**
     * Says which Cloud answers at an address. What is kept of a Cloud follows it to a new address, and another Cloud at
     * the same one begins anew.
     */
    meet(origin: string, environmentId: string) {
      const all = read()
      const known = all.get(origin)
      if (known?.values.environmentId === environmentId) return
      const former = [...all].find(([, { values }]) => values.environmentId === environmentId)
      if (former) all.delete(former[0])
      // Kept under its id, in case that Cloud turns up elsewhere.
      if (known?.values.environmentId) all.set(known.values.environmentId, known)
      const mine = former?.[1] ?? (known?.values.environmentId ? readEntry() : known) ?? readEntry()
      mine.values.environmentId = environmentId
      all.set(origin, mine)
      whole = true
      fold()
    },

    /** Brings all changes into the file itself. A big one waits until they are worth the time that it takes. */
    fold() {
      if (size.changes > 0 && (size.file < BIG || size.changes > size.file / 8)) fold()
    },
  }

  function entry(cloud: string): RecordEntry {
    const all = read()
    const known = all.get(cloud) ?? readEntry()
    all.set(cloud, known)
    return known
  }

  function add(change: Change, flush = false) {
    // A line that a full disk or a power cut left half written ends where the next one begins.
    const line = `\n${JSON.stringify(change)}`
    owed += line
    size.changes += line.length
    if (together) together.flush ||= flush
    else save(flush)
  }

  function save(flush: boolean) {
    try {
      if (strange || whole) return fold()
      files.write(changes, begun ? owed : folds + owed, { anew: !begun, flush })
      begun = true
      owed = ''
    } catch (error) {
      log(`what a send did is not saved yet: ${reasonOf(error)}`)
    }
  }

  function fold() {
    try {
      if (strange) keepStrange()
      const all = [...read()].map(([cloud, kept]) => [cloud, writtenEntry(kept)])
      const text = JSON.stringify({ v: 1, folds: folds + 1, clouds: Object.fromEntries(all) })
      files.replace(path, text)
      Object.assign(size, { file: text.length, changes: 0 })
      folds += 1
      whole = false
      begun = false
      owed = ''
      files.remove(changes)
    } catch (error) {
      log(`the record of sends is not saved yet: ${reasonOf(error)}`)
    }
  }

  /** Without what was known, a move would take older values on a Cloud for the right ones. */
  function keepStrange() {
    for (const file of [path, changes].filter((one) => existsSync(one))) {
      log(`the record of sends could not be read; it is kept as ${keepOldFile(file, now())}`)
    }
    strange = false
  }

  /** Read when first needed: no launch waits for it. */
  function read(): Map<string, RecordEntry> {
    if (clouds) return clouds
    clouds = new Map()
    removeDrafts(path)
    try {
      const text = readFileSync(path, 'utf8')
      const read = v.parse(document, JSON.parse(text))
      size.file = text.length
      folds = read.folds
      for (const [cloud, kept] of Object.entries(read.clouds)) {
        if (typeof kept === 'object' && kept !== null) clouds.set(cloud, readEntry(kept))
      }
    } catch (error) {
      strange = !isMissing(error)
    }
    if (!strange) readChanges(clouds)
    return clouds
  }

  function readChanges(all: Map<string, RecordEntry>) {
    let text: string
    try {
      text = readFileSync(changes, 'utf8')
    } catch (error) {
      strange = !isMissing(error)
      return
    }
    const lines = text.split('\n')
    if (lines[0] !== String(folds)) return
    begun = true
    size.changes = text.length
    for (const line of lines.slice(1)) {
      try {
        apply(all, JSON.parse(line))
      } catch {
        // The computer stopped while it was written.
      }
    }
  }
}
export type SendRecords = ReturnType<typeof createSendRecords>

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT'

function apply(all: Map<string, RecordEntry>, [cloud, name, key, value]: Change) {
  const kept = all.get(cloud) ?? readEntry()
  all.set(cloud, kept)
  if (isMapName(name) && key !== null) {
    const known = value === undefined ? undefined : MAPS[name].read(value)
    const map = kept.maps[name] as Map<string, unknown>
    if (known === undefined) map.delete(key)
    else map.set(key, known)
  } else if (isValueName(name)) {
    Object.assign(kept.values, { [name]: readEntry({ [name]: value }).values[name] })
  }
}
