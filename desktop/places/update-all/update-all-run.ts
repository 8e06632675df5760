import { type Clock, dayClock } from '../../ground/clock.ts'
import { type AppUpdater, updateApp } from './app-update.ts'
import { updateEngines } from './engines-update.ts'
import { becomeQuiet, createHold } from './quiet.ts'
import { createRows, type RowKey, type UpdateFailure, type UpdateRow } from './rows.ts'
import { updateServer } from './server-update.ts'
import { type Machine, updateRoutes } from './update-routes.ts'

export interface UpdateAllView {
  readonly running: boolean
  readonly rows: Readonly<Record<RowKey, UpdateRow>>
}
interface ServerToUpdate {
  readonly id: string
  readonly machine: Machine
  readonly latest: string
  /** Also where the server can't keep a new chat from starting. */
  readonly anyway?: boolean
}
/** What a new look at a machine means for its row. */
export type Retry =
  | { readonly machine: Machine; readonly latest: string }
  /** It says that this is its newest, and that it has it. */
  | { readonly machine: Machine; readonly current: string }
  | { readonly machine: Machine }
  | { readonly failure: UpdateFailure }

export const ENGINES = 'engines:'

/** Updates servers side by side, each after its engines, and this app once all are in their own updaters' hands. */
export function createUpdateAll({
  here,
  app,
  changed,
  clock = dayClock,
}: {
  /** This computer's own server. */
  readonly here: Machine
  readonly app: AppUpdater | undefined
  readonly changed: (view: UpdateAllView) => void
  readonly clock?: Clock
}) {
  const tell = () => changed(view())
  const rows = createRows({ now: clock.now, changed: tell })
  /** Whether all engines of a machine are new, by its id. */
  let engines = new Map<string, Promise<boolean>>()
  let jobs = 0
  const view = (): UpdateAllView => ({ running: jobs > 0, rows: rows.all() })
  const needsOf = (machine: Machine) => ({ routes: updateRoutes({ clock, ...machine }), rows, clock })

  /** Its row says so where it ends in a surprise. */
  async function run<Result>(key: RowKey, why: UpdateFailure['why'], job: () => Promise<Result>) {
    jobs += 1
    try {
      return await job()
    } catch {
      rows.fail(key, { why })
      return undefined
    } finally {
      jobs -= 1
      if (jobs === 0) tell()
    }
  }

  function startEngines(id: string, machine: Machine) {
    const key = ENGINES + id
    const all = run(key, 'failed', () => updateEngines(key, needsOf(machine)))
    engines.set(
      id,
      all.then((are) => are === true),
    )
  }

  /** Settles once the server's own updater has it in hand, or it is over. */
  function startServer({ id, machine, latest, anyway }: ServerToUpdate) {
    const { promise, resolve } = Promise.withResolvers<void>()
    void run(id, 'failed', async () => {
      rows.remove(id)
      if ((await engines.get(id)) === false) return rows.fail(id, { why: 'engines' })
      const needs = needsOf(machine)
      const hold = createHold(needs.routes)
      const found = await becomeQuiet(id, { ...needs, hold })
      if (found === 'busy') return rows.fail(id, { why: 'chats' })
      if (found === 'unsupported' && !anyway) return rows.fail(id, { why: 'no-hold' })
      try {
        await updateServer({ id, latest }, { ...needs, hold, handedOver: resolve })
      } finally {
        void hold.letGo()
      }
    }).then(resolve)
    return promise
  }

  const startApp = (updater: AppUpdater, before?: readonly Promise<unknown>[]) =>
    run('app', 'install', async () => {
      if (before) rows.write('app', { phase: 'waiting' })
      await Promise.all(before ?? [])
      await updateApp(updater, needsOf(here))
    })

  return {
    view,
    /** Joins a run that is under way. */
    start({
      servers,
      machines,
      withApp,
    }: {
      readonly servers: readonly ServerToUpdate[]
      /** Those whose engines are updated. */
      readonly machines: readonly { readonly id: string; readonly machine: Machine }[]
      readonly withApp: boolean
    }) {
      if (jobs > 0) return view()
      rows.clear()
      engines = new Map()
      for (const { id, machine } of machines) startEngines(id, machine)
      const handedOver = servers.map(startServer)
      if (withApp && app)
        void startApp(
          app,
          [...handedOver, engines.get(HERE)].filter((one) => one !== undefined),
        )
      tell()
      return view()
    },
    hasFailed: (key: RowKey) => rows.get(key)?.phase === 'failed',
    /** Tries what has failed again. */
    retry(key: RowKey, next: Retry | undefined) {
      const row = rows.get(key)
      if (row?.phase !== 'failed') return view()
      if (key === 'app') {
        if (app) void startApp(app)
      } else if (!next) return view()
      else if ('failure' in next) rows.fail(key, next.failure)
      else if (key.startsWith(ENGINES)) startEngines(key.slice(ENGINES.length), next.machine)
      else if ('current' in next) void run(key, 'failed', () => confirm(key, next))
      else if ('latest' in next) void startServer({ id: key, ...next, anyway: row.failure?.why === 'no-hold' })
      tell()
      return view()
    },
  }

  /** A server that says it is new counts as that once the release answers there. */
  async function confirm(key: RowKey, { machine, current }: { machine: Machine; current: string }) {
    const version = await needsOf(machine).routes.version()
    if (version === current) rows.done(key, version)
    else rows.fail(key, version ? { why: 'mismatch', version } : { why: 'unreachable' })
  }
}

/** This computer, among the machines whose engines are updated. */
export const HERE = 'here'
