import * as v from 'valibot'
import { cleaner, lenient, withoutMissing } from '../forms.ts'

/** This computer, which has no entry of its own among the saved places. */
export const LOCAL_ID = 'local'
/** The only colours of a place. Pages turn each word into a tone of their own: no style comes from here. */
export const ENTRY_COLORS = ['blue', 'teal', 'purple', 'orange', 'red', 'yellow'] as const
export const TEAM_ROLES = ['owner', 'admin', 'member'] as const

/** In UTF-16 units. */
export const MAX_NAME = 60

const role = v.picklist(TEAM_ROLES)
const port = (least: number) => v.pipe(v.number(), v.integer(), v.minValue(least), v.maxValue(65_535))

const color = v.picklist(ENTRY_COLORS)
const id = v.pipe(v.string(), v.regex(/^[\w-]{1,64}$/), v.notValue(LOCAL_ID))
const dataDir = v.pipe(v.string(), v.trim(), v.regex(/^(?:\/|[A-Za-z]:[\\/]|\\\\)/))
const origin = v.pipe(v.unknown(), v.transform(normalizeOrigin), v.string())
const team = v.object({ id: v.pipe(v.string(), v.regex(/^[A-Za-z0-9][\w.-]{0,127}$/)), role })
const cloud = v.object({ id: v.pipe(v.string(), v.regex(/^[A-Za-z0-9][\w-]{0,63}$/)), role })
const ssh = v.pipe(
  v.object({
    // It goes onto a command line, where a leading "-" would be an option.
    target: v.pipe(
      v.string(),
      v.regex(/^(?:[A-Za-z0-9_][\w.-]{0,31}@)?(?:[A-Za-z0-9][\w.-]{0,127}|[0-9A-Fa-f:]{2,39})$/),
    ),
    sshPort: v.optional(port(1)),
    remotePort: port(1024),
    localPort: port(1024),
    folder: v.pipe(v.string(), v.regex(/^[\w.-]+(?:\/[\w.-]+)*$/), v.check(staysInside)),
    install: lenient(v.pipe(v.string(), v.regex(/^[0-9a-f]{32}$/))),
  }),
  v.transform(withoutMissing),
)
export type EntryColor = v.InferOutput<typeof color>
export type ListedRecord = v.InferOutput<typeof team>
export type SshRecord = v.InferOutput<typeof ssh>

/** An entry of the saved file. */
export const savedElement = v.union([
  v.object({ id, kind: v.literal('local'), name: lenient(v.string()), dataDir, color: lenient(color) }),
  v.object({
    id,
    // The first files knew servers alone, and had no kinds.
    kind: v.optional(v.literal('remote'), 'remote'),
    name: lenient(v.string()),
    origin,
    microphone: lenient(v.literal(true)),
    color: lenient(color),
    home: lenient(v.literal(true)),
    team: lenient(team),
    cloud: lenient(cloud),
    ssh: lenient(ssh),
  }),
])
export const savedDocument = v.object({
  version: v.nullish(v.picklist([1, 2])),
  environments: lenient(v.array(v.unknown())),
  activeId: lenient(v.string()),
  localColor: lenient(color),
})

export const cleanColor = cleaner(color)
export const cleanId = cleaner(id)
export const cleanDataDir = cleaner(dataDir)
export const cleanTeam = cleaner(team)
export const cleanCloud = cleaner(cloud)
export const cleanSsh = cleaner(ssh)

/** They turn around what is read after them: the address that stands behind a server's name, for one. */
const DIRECTION_SIGNS = /[\u202a-\u202e\u2066-\u2069]/g

/** On one line, without white space around it. */
export const oneLine = (value: unknown): string =>
  typeof value === 'string' ? value.replace(DIRECTION_SIGNS, '').trim().replace(/\s+/g, ' ') : ''
export const cleanName = (value: unknown, fallback: string): string => oneLine(value).slice(0, MAX_NAME) || fallback

/** The bare origin of a web address, which is all that is kept of it: links to a server may carry codes. */
export function normalizeOrigin(input: unknown): string | undefined {
  const url = typeof input === 'string' ? URL.parse(input.trim()) : null
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return undefined
  return url.origin
}
/** With the port, unless it is the scheme's own. */
export const hostOf = (address: string): string => URL.parse(address)?.host || address

export const tunnelOrigin = ({ localPort }: SshRecord) => `http://127.0.0.1:${localPort}`

/** Two folders are one when their keys are equal, and one lies in another when its key begins with the other's. */
export function folderKey(dir: string): string {
  const key = pathKey(dir)
  return key.endsWith('/') ? key : `${key}/`
}
export const folderName = (dir: string): string => pathKey(dir).replace(/\/+$/, '').split('/').at(-1) || dir

/** Windows takes either separator and any case, whichever system reads the path here. */
function pathKey(path: string): string {
  const key = path.replaceAll('\\', '/')
  return /^(?:[A-Za-z]:\/|\/\/)/.test(key) ? key.toLowerCase() : key
}

function staysInside(folder: string): boolean {
  return folder.split('/').every((segment) => segment !== '.' && segment !== '..')
}
