import * as v from 'valibot'
import { cleaner } from '../../../ground/forms.ts'
import { sentence } from '../../cloud-send/outcome.ts'
import { broughtThere, readAutomation } from '../automations.ts'
import { switchesHere } from '../go-on-there.ts'
import type { Move } from '../move.ts'
import { isAlone } from './questions.ts'
import { askThere } from './rest.ts'
import type { Staged, Stop, Try } from './try.ts'

const MINUTE = 60_000
const refusal = cleaner(v.object({ error: v.string() }))

/** Automations that were on here when the way home cut the move off at its switch, and that are still off there. */
export async function notYetOnThere(move: Move): Promise<Readonly<Record<string, boolean>>> {
  const { phase, keptFrom = phase, switched = {} } = move.journal.read() ?? {}
  const here = keptFrom === 'switch' ? [...(await switchesHere(move))] : []
  return Object.fromEntries(here.filter(([key, on]) => on && !switched[key]))
}

/**
 * Which automations go on here once the bots are home. Decided with the first backup: later ones may show them off
 * already. What a later one shows for the first time comes with them.
 */
export async function decideSwitches(move: Move, { rest, staged }: Try): Promise<undefined> {
  const { journal } = move
  const before = journal.read()
  const known = before?.switchBack
  const sole = before?.sole === true || (known === undefined && rest !== undefined && (await isAlone(move)))
  const { confined, ...there } = staged as Staged
  // What My Cloud has lost runs here alone, and is off while the backup takes its place.
  const here = before?.rejoin ? [...(await switchesHere(move))].filter(([key]) => !there.switches.has(key)) : []
  const switches = new Map([...here, ...there.switches, ...Object.entries(await notYetOnThere(move))])
  const brought = broughtThere(move.needs.send.switches(), switches)
  const goOnHere = [...switches].filter(([key]) => {
    const automation = readAutomation(key)
    if (!automation || confined.includes(key)) return false
    // My Cloud runs nothing while this computer does. Only an app's events stay with whoever collects them.
    return brought.has(key) || (rest !== undefined && automation.kind !== 'app-event')
  })
  const switchBack = { ...Object.fromEntries(goOnHere), ...known }
  if (known && Object.keys(switchBack).length === Object.keys(known).length) return
  const stopThere = sole ? [] : Object.keys(switchBack).filter((key) => switchBack[key] && brought.has(key))
  journal.change({
    switchBack,
    sole: sole || undefined,
    stopThere: stopThere.length > 0 ? stopThere : undefined,
    webhooks: Object.keys(switchBack).flatMap((key) => {
      const automation = readAutomation(key)
      return automation?.kind === 'webhook' ? automation.id : []
    }),
  })
}

/** Asks before anything changes: a Cloud that is too old to stop automations updates by itself. */
export async function canStopThere(move: Move): Promise<Stop | undefined> {
  const { stopThere = [], thawed, updating } = move.journal.read() ?? {}
  if (stopThere.length === 0 || thawed) return undefined
  const { ok, own, status, body } = await askThere(move, 'POST', '/api/cloud-send/automations-off', { v: 1, keys: [] })
  if (own && status === 404) return { later: 60 * MINUTE, gains: { updating: true } }
  if (!ok) return { later: 5 * MINUTE, reason: sentence(refusal(body)?.error) ?? 'My Cloud did not answer.' }
  if (updating) move.journal.change({ updating: undefined })
  return undefined
}
