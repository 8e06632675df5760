import * as v from 'valibot'
import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import { listOf } from '../../cloud/clouds/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { listedTeam, type Team } from './team-join.ts'

const MOST = 50
const ids = (form: RegExp) => v.fallback(listOf(v.pipe(v.string(), v.regex(form)), MOST), [])
const form = v.fallback(
  v.object({
    /** The teams that this window has opened, by whatever way. */
    teams: ids(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/),
    /** The accounts that were signed in on this device. */
    accounts: ids(/^[\w-]{1,128}$/),
  }),
  { teams: [], accounts: [] },
)
type Record = v.InferOutput<typeof form>

/** Takes somebody who was invited into a team there, once: at the first sign-in on this device. */
export function createTeamLanding({
  file,
  open,
  hasOwnPlace,
  log,
}: {
  readonly file: JsonFile
  readonly open: (team: Team) => unknown
  /** The window has somewhere of the person's own to go. */
  readonly hasOwnPlace: () => boolean
  readonly log: Log
}) {
  let record: Record | undefined
  let signingIn = false

  function read(): Record {
    record ??= v.parse(
      form,
      succeedsOr(() => file.read()),
    )
    return record
  }

  function add(list: keyof Record, id: string) {
    const before = read()
    if (before[list].includes(id)) return
    record = v.parse(form, { ...before, [list]: [...before[list], id].slice(-MOST) })
    try {
      file.write(record)
    } catch (error) {
      log(`team landing: could not keep it (${reasonOf(error)})`)
    }
  }

  return {
    /** The window went to this team, or is about to. */
    opened: (teamId: string) => add('teams', teamId),

    changed(state: CloudAccountState) {
      const { status, message, account, landing } = state
      if (status === 'connecting' || (status === 'signed-out' && message !== 'restoring')) signingIn = true
      if (status !== 'connected' || !account) return
      // A saved sign-in that was restored is nobody's first.
      const isSignIn = signingIn
      signingIn = false
      const { accounts, teams } = read()
      add('accounts', account.id)
      const team = listedTeam(state, landing?.teamId)
      // Who came by a link has landed where it led.
      if (!isSignIn || accounts.length || teams.length || !team || hasOwnPlace()) return
      add('teams', team.id)
      open({ id: team.id, name: team.name })
    },
  }
}

function succeedsOr(read: () => unknown) {
  try {
    return read()
  } catch {
    return undefined // None yet, or none that can be read.
  }
}
