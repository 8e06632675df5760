import { randomBytes } from 'node:crypto'
import { openAsBlob } from 'node:fs'
import { rm } from 'node:fs/promises'
import * as v from 'valibot'
import type { CloudExport } from '../../cloud/cloud-account/opening.ts'
import { listOf } from '../../cloud/clouds/forms.ts'
import { type CloudAnswer, type OwnerSession, readAnswer } from '../../cloud/sessions/owner-session.ts'
import { cleaner, fittingItems, lenient } from '../../ground/forms.ts'
import type { Hand } from '../../ground/one-user.ts'
import type { ServerRequest } from '../../this-computer/workspaces/own-copy-guard.ts'
import { MANIFEST_WITHOUT_FILES } from '../cloud-send/check/manifest.ts'
import type { SendSummary } from '../cloud-send/kinds.ts'
import { summaryRoute } from '../cloud-send/one-pass.ts'
import { sentence } from '../cloud-send/outcome.ts'
import { readSummary } from '../cloud-send/summary.ts'
import { moversIn } from './known-there.ts'
import type { BackupHome, BroughtHome, HeldThere, HomeHere } from './needs.ts'
import { removeStaged, stageFile } from './staged-file.ts'

const MINUTE = 60_000
/** Years of conversations take a while to pack, to read and to put in place. */
const WORK = { timeoutMs: 60 * MINUTE }
const STARTING_MS = 15_000
const NOT_HELD_MS = 5 * MINUTE
const TAKEN_MS = 5 * MINUTE
const BUSY_MS = 5_000
const BACKUP = '/api/workspace-backup'

const withId = cleaner(v.object({ id: v.string() }))
const withError = cleaner(v.object({ error: v.string() }))
const withState = cleaner(v.object({ state: v.string() }))
const withRestore = cleaner(v.object({ restoreId: v.string() }))
const withAutomations = cleaner(v.object({ automations: v.array(v.unknown()) }))
const one = v.object({ id: v.string() })
/** Without a list of bots, nobody knows that there are none. */
const withResidents = cleaner(v.object({ bots: listOf(one, Number.POSITIVE_INFINITY), groups: fittingItems(one) }))
const automation = cleaner(
  v.object({ key: v.string(), on: lenient(v.literal(true)), confined: lenient(v.literal(true)) }),
)

interface Staged extends HeldThere {
  /** By which this computer's server keeps the backup. */
  readonly id: string
  /** What was on at the Cloud, by its key. */
  readonly switches: ReadonlyMap<string, boolean>
  /** What somebody else wrote. It never runs here. */
  readonly confined: readonly string[]
}

/**
 * Brings what bots did at a Cloud home to this computer: as a backup that the Cloud makes of itself, put in place when
 * the app opens again. It holds for as long as the app runs.
 */
export function createBackupHome<There extends { readonly origin: string }>({
  grant,
  open,
  movedTo,
  local,
  request,
  archive,
  folders,
  cameHome,
}: {
  /** The way into that Cloud, or why there is none now. */
  readonly grant: () => Promise<{ readonly grant: There } | Exclude<CloudExport, { readonly grant: unknown }>>
  readonly open: (there: There) => Promise<OwnerSession>
  /** The address of the Cloud that the bots moved to. */
  readonly movedTo: () => string | undefined
  readonly local: Pick<HomeHere, 'call'>
  /** Asks this computer's server, for what is too big to be held in memory. */
  readonly request: ServerRequest
  /** This computer's server keeps one backup at a time, and others have it make some. */
  readonly archive: Hand
  /** Where a backup may lie on its way, the best first. */
  readonly folders: readonly string[]
  /** Hears what is in a backup that takes the place of everything here. */
  readonly cameHome: (origin: string, items: SendSummary['items']) => void
}): BackupHome {
  let staged: Staged | undefined

  async function stage(): Promise<Staged | { readonly later: number } | { readonly deleted: true }> {
    if (staged) return staged
    if (!archive.take()) return { later: TAKEN_MS }
    try {
      const answer = await grant()
      if ('starting' in answer) return { later: STARTING_MS }
      if ('notHeld' in answer) return { later: NOT_HELD_MS }
      if ('deleted' in answer) return answer
      if (answer.grant.origin !== movedTo()) throw new Error('This is not the Cloud this computer moved to.')
      staged = await take(answer.grant)
      return staged
    } finally {
      if (!staged) archive.letGo()
    }
  }

  async function take(there: There): Promise<Staged> {
    await removeStaged(folders)
    const session = await open(there)
    const password = randomBytes(24).toString('base64url')
    let file: string | undefined
    try {
      const automations = readAutomations(await session.call('GET', MANIFEST_WITHOUT_FILES))
      const residents = readResidents(await session.call('GET', '/api/bots?messages=0'))
      const items = readSummary((await session.call('GET', summaryRoute(true))).body)?.items ?? new Map()
      const movers = moversIn(await session.call('GET', '/api/home-lease'))
      const made = await session.call('POST', `${BACKUP}/export`, { password, clientState: {} }, WORK)
      const download = await session.fetch(
        `${BACKUP}/download/${encodeURIComponent(idIn(made, 'My Cloud could not make its backup.'))}`,
      )
      if (!download.ok || !download.body) throw new Error("My Cloud's backup could not be downloaded.")
      file = await stageFile(folders, download)
      const taken = idIn(await upload(file), "This computer could not take My Cloud's backup.")
      // The server needs the room for what is in it.
      await rm(file, { force: true })
      const preview = { id: taken, password, isHomecoming: true }
      const opened = await local.call('POST', `${BACKUP}/preview`, preview, WORK)
      return {
        id: idIn(opened, "This computer could not open My Cloud's backup."),
        residents,
        movers,
        items,
        ...automations,
      }
    } finally {
      await Promise.allSettled([session.close(), file && rm(file, { force: true })])
    }
  }

  async function upload(file: string) {
    const body = await openAsBlob(file)
    const headers = { 'content-type': 'application/octet-stream', 'content-length': String(body.size) }
    const [silenceMs, wholeMs] = [WORK.timeoutMs, WORK.timeoutMs]
    return readAnswer(await request(`${BACKUP}/upload`, { method: 'POST', headers, body, silenceMs, wholeMs }))
  }

  return {
    stage,
    async bring(keep = async () => {}): Promise<BroughtHome> {
      const ready = await stage()
      if (!('id' in ready)) return ready
      const { id, switches, items } = ready
      const { state } = withState((await local.call('GET', `${BACKUP}/state`)).body) ?? {}
      await keep(ready)
      const answer = await local.call('POST', `${BACKUP}/restore`, { id, confirmation: 'REPLACE', state }, WORK)
      // This computer is at work, or something came that isn't kept yet: the same backup goes soon.
      if (answer.status === 409) return { later: BUSY_MS }
      staged = undefined
      if (!answer.ok) {
        archive.letGo()
        throw refused(answer, "This computer could not restore My Cloud's backup.")
      }
      cameHome(movedTo() ?? '', items)
      return { restored: withRestore(answer.body)?.restoreId ?? id, switches }
    },
    drop() {
      staged = undefined
      archive.letGo()
    },
  }
}

/** A Cloud that doesn't list its automations has none. One that fails at it may have some, which nobody would switch on again. */
function readAutomations(answer: CloudAnswer): Pick<Staged, 'switches' | 'confined'> {
  const { ok, own, status, body } = answer
  if (!ok && !(own && status === 404)) throw refused(answer, 'My Cloud did not list its automations.')
  const listed = (withAutomations(body)?.automations ?? []).flatMap((one) => automation(one) ?? [])
  return {
    switches: new Map(listed.map(({ key, on = false }) => [key, on])),
    confined: listed.flatMap(({ key, confined }) => (confined ? key : [])),
  }
}

function readResidents(answer: CloudAnswer): ReadonlySet<string> {
  const listed = answer.ok && withResidents(answer.body)
  if (!listed) throw refused(answer, 'My Cloud did not list its bots.')
  return new Set([...listed.bots, ...listed.groups].map(({ id }) => id))
}

function idIn(answer: CloudAnswer, otherwise: string): string {
  const { id } = (answer.ok && withId(answer.body)) || {}
  if (id === undefined) throw refused(answer, otherwise)
  return id
}

/** In the server's own words, if it has any. */
const refused = ({ body }: CloudAnswer, otherwise: string) => new Error(sentence(withError(body)?.error) ?? otherwise)
