import { type Clock, dayClock } from '../../ground/clock.ts'
import { type AppUpdater, appPlan } from './app-update.ts'
import { type EnginePlan, enginesPlan, type ServerPlan, serverPlan, surveyServer } from './survey.ts'
import { createUpdateAll, ENGINES, HERE, type Retry, type UpdateAllView } from './update-all-run.ts'
import { type Machine, updateRoutes } from './update-routes.ts'

interface Look {
  readonly id: string
  readonly machine: Machine
  readonly plan: ServerPlan
  readonly engines: readonly EnginePlan[]
}

export type UpdateAllPage = ReturnType<typeof openUpdateAll>

/** What the page may ask for. It names servers by their ids alone: where they are and what they get, it can't say. */
export function openUpdateAll({
  servers,
  fetch,
  here,
  app,
  changed,
  clock = dayClock,
}: {
  /** As they are saved now. */
  readonly servers: () => readonly { readonly id: string; readonly origin: string }[]
  /** With the window's sign-in. */
  readonly fetch: Machine['fetch']
  /** This computer's own server. */
  readonly here: Machine
  readonly app?: AppUpdater
  readonly changed: (view: UpdateAllView) => void
  readonly clock?: Clock
}) {
  const run = createUpdateAll({ here, app, changed, clock })
  let looks: readonly Look[] = []
  const saved = () => servers().map(({ id, origin }) => ({ id, machine: { origin, fetch } }))
  const machineOf = (id: string) => (id === HERE ? here : saved().find((server) => server.id === id)?.machine)

  async function look(id: string, machine: Machine, isFresh: boolean): Promise<Look> {
    const survey = await surveyServer(machine, isFresh)
    return { id, machine, plan: serverPlan(survey, clock.now()), engines: enginesPlan(survey.engines) }
  }

  /** A machine that has to be tried again is asked anew what it needs. */
  async function next(key: string): Promise<Retry | undefined> {
    if (key.startsWith(ENGINES)) {
      const machine = machineOf(key.slice(ENGINES.length))
      return machine && { machine }
    }
    const machine = key === HERE ? undefined : machineOf(key)
    if (!machine) return undefined
    const { plan } = await look(key, machine, true)
    if (plan.updates) return { machine, latest: plan.latest }
    const { why, current, command } = plan
    if (why === 'up-to-date' && current) return { machine, current }
    return { failure: { why, ...(command && { command }) } }
  }

  return {
    view: run.view,
    async survey(isFresh: boolean) {
      const [found, own] = await Promise.all([
        Promise.all(saved().map(({ id, machine }) => look(id, machine, isFresh))),
        updateRoutes(here).engines({ isFresh }),
      ])
      looks = found
      return {
        servers: found.map(({ id, plan, engines }) => ({ id, plan, engines })),
        here: enginesPlan(own),
        app: appPlan(app?.state()),
        view: run.view(),
      }
    },
    start(ids: readonly unknown[], withApp: boolean, machineIds: readonly unknown[]) {
      // One that has moved since was never looked at.
      const known = looks.filter(({ id, machine }) => machineOf(id)?.origin === machine.origin)
      return run.start({
        servers: known.flatMap(({ id, machine, plan }) =>
          ids.includes(id) && plan.updates ? [{ id, machine, latest: plan.latest }] : [],
        ),
        machines: [{ id: HERE, machine: here }, ...known].filter(({ id }) => machineIds.includes(id)),
        withApp: withApp && appPlan(app?.state()) !== null,
      })
    },
    retry: async (key: string) => (run.hasFailed(key) ? run.retry(key, await next(key)) : run.view()),
  }
}
