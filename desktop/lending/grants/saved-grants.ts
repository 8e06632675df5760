import { isRecord } from '../../ground/forms.ts'
import { type JsonFile, jsonFile, keepOldFile } from '../../ground/json-file.ts'
import { type Declined, type Grant, readRecord } from './grant.ts'

/** What the file of grants says, with their secrets as they are written there. */
interface SavedGrants {
  readonly records: ReadonlyMap<string, Grant | Declined>
  /** In a form that is none of ours. They stay as they are, and lend nothing. */
  readonly strange: ReadonlyMap<string, unknown>
  readonly paused: boolean
  /** Whether the person lets their Clouds run commands here. Missing until they chose. */
  readonly terminal?: boolean | undefined
}

const NOTHING = { records: new Map(), strange: new Map() }

/** The file of grants, which is read once and then only written. */
export function openSavedGrants(path: string, now: () => number) {
  const file = jsonFile(path)
  const found = read(file)
  const isOurs = found === undefined || (isRecord(found) && found.version === 1)
  let keepsOld = !isOurs

  return {
    /** Who can't tell what the person chose lends nothing, and lets nobody run commands. */
    saved: found === 'unreadable' ? { ...NOTHING, paused: true, terminal: false } : savedGrants(found),
    write({ records, strange, paused, terminal }: SavedGrants) {
      if (keepsOld) keepOldFile(path, now())
      keepsOld = false
      const written = Object.fromEntries([...strange, ...records])
      file.write({ version: 1, records: written, automatic: { paused, terminal } })
    },
  }
}

function read(file: JsonFile): unknown {
  try {
    const found = file.read()
    return isRecord(found) ? found : 'unreadable'
  } catch (error) {
    return Object(error).code === 'ENOENT' ? undefined : 'unreadable'
  }
}

function savedGrants(found: unknown): SavedGrants {
  const { version, records, automatic } = isRecord(found) ? found : {}
  const all = Object.entries(version === 1 && isRecord(records) ? records : {})
  const known = new Map<string, Grant | Declined>()
  const strange = new Map<string, unknown>()
  for (const [place, record] of all) {
    const read = readRecord(record)
    if (read) known.set(place, read)
    else strange.set(place, record)
  }
  return {
    records: known,
    strange,
    ...(isRecord(automatic) ? savedChoices(automatic) : { paused: all.some(([, record]) => saidNo(record)) }),
  }
}

const savedChoices = ({ paused, terminal, terminalAccount }: Readonly<Record<string, unknown>>) => ({
  paused: paused === true,
  // Older files name the account that chose it.
  terminal: typeof terminal === 'boolean' ? terminal : typeof terminalAccount === 'string' || undefined,
})

/** Before Clouds were lent this computer by themselves, the person said no to one, or to its way to the internet. */
function saidNo(record: unknown): boolean {
  if (!isRecord(record) || !record.cloud) return false
  const { reason } = isRecord(record.stopped) ? record.stopped : {}
  return record.enabled === true ? record.internet === false : reason === 'you' || typeof reason !== 'string'
}
