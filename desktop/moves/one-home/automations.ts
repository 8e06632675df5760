import type { MoveManifest } from '../cloud-send/check/manifest.ts'

/** How each kind of automation is switched on, over the route that its own page uses. */
const SWITCHES = {
  routine: { route: '/api/routines', body: { enabled: true } },
  // A call is on when it has a next time, which saving it works out anew.
  call: { route: '/api/calendar-calls', body: {} },
  webhook: { route: '/api/webhooks', body: { enabled: true } },
  'app-event': { route: '/api/app-triggers', body: { enabled: true } },
} as const
const AUTOMATION = /^(routine|call|webhook|app-event):([\w-]{1,128})$/

/** The kind and id that an automation's key names; nothing for any other key. */
export function readAutomation(key: string) {
  const [, kind, id] = AUTOMATION.exec(key) ?? []
  return kind && id ? { kind: kind as keyof typeof SWITCHES, id } : undefined
}

/** The request that switches an automation on at a server. */
export function switchOn(key: string) {
  const automation = readAutomation(key)
  if (!automation) return undefined
  const { route, body } = SWITCHES[automation.kind]
  return { method: 'PATCH', route: `${route}/${automation.id}`, body }
}

/** Each automation that a server lists, and whether it is on there. */
export const automationsOn = ({ automations }: Pick<MoveManifest, 'automations'>): ReadonlyMap<string, boolean> =>
  new Map(automations.filter(({ key }) => readAutomation(key)).map(({ key, on }) => [key, on]))

/** Of what a server has, the automations that this computer brought there. */
export const broughtThere = (brought: ReadonlyMap<string, boolean>, there: ReadonlyMap<string, boolean>) =>
  new Map([...there].filter(([key]) => brought.has(key)))
