import type { Clock } from '../clock.ts'
import type { Control } from '../control.ts'
import type { Named, Store } from '../workspace/store.ts'

/** Long enough to see each step. While it restarts, it is silent. */
const [STARTS_MS, TAKES_MS, SILENT_MS] = [1_000, 4_000, 6_000]
/** Unless somebody renews it, a hold ends by itself. */
const HOLD_MS = 60_000

interface Run {
  readonly outcome: 'requested' | 'running' | 'not-changed' | 'updated'
  readonly from: string
  readonly at: number
  readonly to?: string
}
interface Release extends Named {
  readonly version: string
  readonly run: Run
}

/** Which release a place runs, and how it gets the next one. What is newest is a wish of whoever tries things. */
export function createUpdates({
  store,
  clock,
  control,
  version = 'unknown',
  underWay,
  changed,
  restart,
}: {
  store: Store
  clock: Clock
  control: Control
  version?: string | undefined
  /** How many answers are on their way. */
  underWay: () => number
  /** Whether new ones may begin is another matter now. */
  changed: () => void
  restart: (silentMs: number) => void
}) {
  const releases = store.records<Release>('release')
  const engines = store.records<Named & { readonly version: string }>('engine')
  const kept = () => releases.get('own')
  const current = () => control.state().version ?? kept()?.version ?? version
  const newest = () => control.state().latest ?? current()
  let hold: { readonly by: string; readonly end: () => void } | undefined

  const note = (run: Run, now = current()) => void releases.put({ id: 'own', version: now, run })
  const isGoing = () => ['requested', 'running'].includes(kept()?.run.outcome ?? '')
  // It ended before it was done.
  const left = kept()
  if (left && isGoing()) note({ ...left.run, outcome: 'not-changed' }, left.version)

  function letGo() {
    hold?.end()
    hold = undefined
    changed()
  }

  return {
    current,
    newest,
    isGoing,
    run: () => kept()?.run,
    isHeld: () => hold !== undefined,
    begin() {
      const asked: Run = { outcome: 'requested', from: current(), at: clock.now() }
      note(asked)
      clock.after(STARTS_MS, () => note({ ...asked, outcome: 'running' }))
      clock.after(TAKES_MS, () => {
        const to = newest()
        note({ ...asked, outcome: 'updated', to }, to)
        restart(SILENT_MS)
      })
    },
    /** Begins no answer until it is let go. Answers who has it already. */
    hold(by: string): string | undefined {
      if (hold && hold.by !== by) return hold.by
      hold?.end()
      hold = { by, end: clock.after(HOLD_MS, letGo) }
      changed()
      return undefined
    },
    letGo(by: string) {
      if (hold?.by === by) letGo()
    },
    /** Each takes its update once nothing is on its way here. */
    engines: () => ({
      running: false,
      activeTurns: underWay(),
      engines: control.state().engines.map(({ name, ...engine }) => {
        const now = engines.get(name)?.version ?? engine.current
        const state = now === engine.latest ? 'current' : underWay() > 0 ? 'waiting' : 'behind'
        return { driverKind: name, name, current: now, latest: engine.latest, state }
      }),
    }),
    updateEngines() {
      if (underWay() > 0) return
      for (const { name, latest } of control.state().engines) engines.put({ id: name, version: latest })
    },
  }
}
