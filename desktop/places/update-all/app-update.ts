import { type Clock, wait } from '../../ground/clock.ts'
import { becomeQuiet, createHold, POLL_MS } from './quiet.ts'
import type { Rows } from './rows.ts'
import type { UpdateRoutes } from './update-routes.ts'

interface AppUpdateState {
  readonly status: string
  readonly version?: string
  /** "handoff": its update ends in a terminal. */
  readonly installMode?: string
}
/** What updates this app. */
export interface AppUpdater {
  state(): AppUpdateState | undefined
  check(): Promise<unknown>
  install(): void
  onState(listener: () => void): () => void
}

const WANTED = ['downloading', 'preparing', 'downloaded']
const isWanted = ({ status }: AppUpdateState) => WANTED.includes(status)

/** This app's update, once one is there. */
export function appPlan(state: AppUpdateState | undefined) {
  if (!state || !isWanted(state)) return null
  return { version: state.version ?? null, handoff: state.installMode === 'handoff' }
}

/** Updates this app once no chat runs on this computer. Where that works, the app ends with it. */
export async function updateApp(
  app: AppUpdater,
  { routes, rows, clock }: { routes: UpdateRoutes; rows: Rows; clock: Clock },
) {
  rows.write('app', { phase: 'updating', turns: undefined })
  const before = app.state()
  if (!before || !isWanted(before)) await app.check()
  const found = await stateOnce(app, ({ status }) => !['downloading', 'preparing', 'checking'].includes(status))
  if (found?.status !== 'downloaded') return rows.fail('app', { why: 'download' })

  const hold = createHold(routes)
  if ((await becomeQuiet('app', { routes, hold, rows, clock })) !== 'held') return rows.fail('app', { why: 'chats' })
  rows.write('app', { phase: 'restarting', latest: found.version, turns: undefined })
  let isOver = false
  // The system may ask for a password, and the person may be away.
  async function renew() {
    await wait(clock, POLL_MS)
    if (isOver) return
    void hold.take()
    void renew()
  }
  void renew()
  try {
    app.install()
    const ended = await stateOnce(app, ({ status }) => ['error', 'handed-off', 'downloaded'].includes(status))
    if (ended?.status === 'handed-off') return rows.write('app', { phase: 'handed-off' })
  } finally {
    isOver = true
  }
  void hold.letGo()
  rows.fail('app', { why: 'install' })
}

/** Settles with the first state that fits, from now on. */
function stateOnce(app: AppUpdater, fits: (state: AppUpdateState) => boolean) {
  return new Promise<AppUpdateState | undefined>((done) => {
    const look = () => {
      const state = app.state()
      if (state && !fits(state)) return
      off()
      done(state)
    }
    const off = app.onState(look)
    look()
  })
}
