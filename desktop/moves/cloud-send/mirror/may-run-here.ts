import { aboutKind, type SendItem, type SendSummary } from '../kinds.ts'
import type { Pass } from '../pass.ts'
import { onHere, onThere } from './automations.ts'

const NAMED_MAX = 5
const KEYS_MAX = 500

/** Whether the bots may run on this computer alone, or what of My Cloud's would stand still meanwhile. */
export type MayRunHere =
  | { readonly ok: true }
  | {
      readonly ok: false
      /** "behind": made on My Cloud while this computer was away. */
      readonly why: 'bots' | 'automations' | 'behind'
      readonly names: readonly string[]
      readonly keys?: readonly string[]
      /** All that went there from here are among them, since this computer has another folder than before. */
      readonly isFolderLost?: true
    }

type Sides = Pick<Pass, 'source' | 'session' | 'record'> & {
  readonly here: SendSummary['items']
  readonly there: SendSummary['items']
}

/** For the person's only computer, whatever My Cloud has is meant to run here, too. */
export async function mayRunAlone(sides: Sides): Promise<MayRunHere> {
  const { record, here, there } = sides
  const all = [...there.values()]
  const made = all.filter(
    (item) => (item.kind === 'bot' || isAutomation(item)) && !here.has(item.key) && !record.get('sent', item.key),
  )
  if (made.length) return inTheWay('behind', made, { keys: made.slice(0, KEYS_MAX).map(({ key }) => key) })

  const stops: SendItem[] = []
  for (const item of all.filter(({ kind }) => kind === 'routine' || kind === 'app-event')) {
    const theirs = await onThere(sides, item)
    const isTheirs = item.kind === 'routine' ? theirs?.confined : !here.has(item.key)
    if (theirs?.on && isTheirs) stops.push(item)
  }
  return stops.length ? inTheWay('automations', stops) : { ok: true }
}

/** With another computer about, what this one never had may be that one's. */
export async function mayRunBesideOthers(sides: Sides): Promise<MayRunHere> {
  const { record, here, there } = sides
  const all = [...there.values()]
  const bots = all.filter(({ kind, key }) => kind === 'bot' && !here.has(key))
  if (bots.length) return inTheWay('bots', bots)

  const stops: SendItem[] = []
  for (const item of all.filter(isAutomation)) {
    const theirs = await onThere(sides, item)
    if (!theirs?.on) continue
    const mine = here.has(item.key) ? await onHere(sides, item) : undefined
    // One that came from here and was switched off since is switched off there soon.
    if (mine === undefined || (!mine && record.get('on', item.key) === undefined)) stops.push(item)
  }
  return stops.length ? inTheWay('automations', stops) : { ok: true }
}

const isAutomation = ({ kind }: SendItem) => aboutKind(kind).automation === true

const inTheWay = (why: 'bots' | 'automations' | 'behind', items: readonly SendItem[], more = {}): MayRunHere => ({
  ok: false,
  why,
  names: items.slice(0, NAMED_MAX).map(({ label }) => label),
  ...more,
})
