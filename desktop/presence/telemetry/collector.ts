import * as v from 'valibot'
import { ask, type Fetch } from '../../ground/requests.ts'
import { LAUNCH_STAGES } from './launch-stages.ts'

const SEND_MS = 10_000

/** Anything else would be free text, which could name a path or say what somebody typed. */
const REASONS = [
  ...['timeout', 'exited', 'foreign-owner', 'stuck-child', 'relay'],
  ...['painted', 'crashed', 'shown', 'hidden'],
  ...['abnormal-exit', 'integrity-failure', 'killed', 'launch-failed', 'oom'],
]

const app = {
  app_version: v.pipe(v.string(), v.regex(/^\d+(\.\d+){2}[\w.+-]{0,40}$/)),
  platform: v.literal('desktop'),
}
const system = { $os: v.picklist(['Mac OS X', 'Windows', 'Linux', 'other']) }

/** All that the app ever tells its makers. What isn't named here doesn't go along. */
const EVENTS = {
  desktop_launch: v.object({
    stage: v.picklist(LAUNCH_STAGES),
    ms: v.pipe(v.number(), v.integer()),
    first_launch: v.boolean(),
    updated: v.boolean(),
    hidden: v.exactOptional(v.boolean()),
    reason: v.exactOptional(v.fallback(v.picklist(REASONS), 'other')),
    telemetry: v.literal('launch'),
    launch_id: v.pipe(v.string(), v.uuid()),
    ...app,
    surface: v.literal('main'),
    ...system,
  }),
  app_active: v.object({
    ...app,
    ...system,
    /** The collector is to look up no place by the sender's address. */
    $geoip_disable: v.literal(true),
  }),
}

export type DesktopEvent = {
  [Name in keyof typeof EVENTS]: {
    readonly event: Name
    /** A random one, which stands for nobody. */
    readonly id: string
    readonly at: number
    readonly properties: v.InferInput<(typeof EVENTS)[Name]>
  }
}[keyof typeof EVENTS]

/** True once the collector took the event. Never fails. */
export type SendEvent = (event: DesktopEvent) => Promise<boolean>

/** Where the makers hear how the app is used. Nothing for an app that was given no such address and key. */
export function createCollector({ env, fetch }: { env: NodeJS.ProcessEnv; fetch: Fetch }): SendEvent | undefined {
  const { KIV_COLLECTOR_URL: url = '', KIV_COLLECTOR_KEY: key } = env
  const address = URL.parse('/i/v0/e/', url)?.href
  if (!address || !key) return undefined

  return async ({ event, id, at, properties }) => {
    const told = v.safeParse(EVENTS[event], properties)
    if (!told.success) return false
    const answer = await ask(address, {
      fetch,
      method: 'POST',
      headers: { 'user-agent': 'Marlzelk' },
      json: {
        api_key: key,
        event,
        distinct_id: id,
        timestamp: new Date(at).toISOString(),
        properties: { ...told.output, $process_person_profile: false },
      },
      wholeMs: SEND_MS,
    })
    return answer.outcome !== 'nothing' && answer.ok
  }
}

export function systemName(platform: NodeJS.Platform = process.platform) {
  if (platform === 'darwin') return 'Mac OS X'
  if (platform === 'win32') return 'Windows'
  return platform === 'linux' ? 'Linux' : 'other'
}
