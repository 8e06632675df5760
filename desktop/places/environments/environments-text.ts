import * as v from 'valibot'
import { withoutMissing } from '../../ground/forms.ts'
import {
  cleanName,
  folderKey,
  folderName,
  hostOf,
  savedDocument,
  savedElement,
  tunnelOrigin,
} from '../../ground/saved-places/cleaning.ts'
import {
  type EnvironmentEntry,
  type EnvironmentsState,
  isRemote,
  LOCAL_ID,
} from '../../ground/saved-places/environments.ts'
import { tryJson } from '../../ground/try-json.ts'

export const noEnvironments: EnvironmentsState = { environments: [], activeId: LOCAL_ID }

interface Reading {
  readonly state: EnvironmentsState
  /** False when the text holds a place, or a part of one, that was not understood, or may hold some. */
  readonly whole: boolean
}

/** Reads the saved places. What is malformed is left out alone; a text of no known version gives no places at all. */
export function parseEnvironments(text: string): Reading {
  const read = v.safeParse(savedDocument, tryJson(text.replace(/^\uFEFF/, '')))
  if (!read.success) return { state: noEnvironments, whole: false }
  const { environments: elements, activeId, localColor } = read.output
  const environments = readEntries(elements ?? [])
  const active = environments.some(({ id }) => id === activeId) ? activeId : undefined
  return {
    state: { environments, activeId: active ?? LOCAL_ID, ...(localColor && { localColor }) },
    whole: environments.length === elements?.length && environments.every((entry, n) => holdsAll(entry, elements[n])),
  }
}

export const serializeEnvironments = ({ environments, activeId, localColor }: EnvironmentsState): string =>
  `${JSON.stringify({ version: 2, environments, activeId, localColor }, null, 2)}\n`

/** Entries as they were saved, without those that can’t be understood. */
export function readEntries(elements: readonly unknown[]): EnvironmentEntry[] {
  // Ids, origins and folders: none can look like another kind.
  const taken = new Set<string>()
  return elements.flatMap((element) => {
    const entry = readEntry(element)
    if (!entry) return []
    const where = isRemote(entry) ? entry.origin : folderKey(entry.dataDir)
    if (taken.has(entry.id) || taken.has(where)) return []
    taken.add(entry.id).add(where)
    // A tunnel that ends elsewhere than its entry leads would open a stranger's server.
    return isRemote(entry) && entry.ssh && entry.origin !== tunnelOrigin(entry.ssh) ? [] : [entry]
  })
}

/** Whether each field was understood; `missing` is found out anew at each start. */
const holdsAll = (entry: EnvironmentEntry, element: unknown) =>
  Object.keys(Object(element)).every((field) => field in entry || field === 'missing')

function readEntry(element: unknown): EnvironmentEntry | undefined {
  const read = v.safeParse(savedElement, element)
  if (!read.success) return undefined
  if (read.output.kind === 'local') {
    const { name, ...entry } = read.output
    return withoutMissing({ ...entry, name: cleanName(name, folderName(entry.dataDir)) })
  }
  const { name, home, team, cloud, ssh, ...entry } = read.output
  const mark = (home && { home }) || (team && { team }) || (cloud && { cloud }) || (ssh && { ssh })
  return withoutMissing({ ...entry, name: cleanName(name, hostOf(entry.origin)), ...mark })
}
