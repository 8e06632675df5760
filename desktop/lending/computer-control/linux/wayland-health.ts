import * as v from 'valibot'
import type { AskDaemon } from './ask-daemon.ts'
import type { Compositor } from './inspect-driver.ts'
import { type Reason, Trouble } from './reasons.ts'

/** Without any of these, a bot would see or do nothing. */
const REQUIRED = ['ax_capability', 'screen_capture_capability', 'wayland_backend']

const text = v.string()
const checkForm = v.variant('status', [
  v.object({ name: text, status: v.picklist(['pass', 'skip']), message: text, hint: v.optional(v.unknown()) }),
  v.object({ name: text, status: v.literal('fail'), message: text, hint: text }),
])
type Check = v.InferOutput<typeof checkForm>

const reportForm = v.object({
  schema_version: v.literal('1'),
  platform: v.literal('linux'),
  driver_version: text,
  overall: v.picklist(['ok', 'degraded', 'failed']),
  checks: v.array(v.unknown()),
})

/** What the person can do about a check that failed. The first that fits counts. */
function troubleOf(
  check: { name: string; message?: string; hint?: unknown } | undefined,
  compositor?: Compositor,
): Reason {
  const told = `${check?.message ?? ''} ${check?.hint ?? ''}`.toLowerCase()
  const rows: readonly (readonly [Reason, boolean])[] = [
    ['healthAccessibility', check?.name === 'ax_capability'],
    ['healthCapture', check?.name === 'screen_capture_capability'],
    ['healthHyprland', compositor === 'hyprland'],
    ['healthHelper', /winrects|target-activation/.test(told)],
    ['healthPortal', told.includes('portal')],
  ]
  return rows.find(([, fits]) => fits)?.[0] ?? 'healthGnome'
}

export function validateHealth(reply: unknown, driverVersion: string, compositor?: Compositor) {
  const { ok, result } = Object(reply)
  const report = Object(result).structuredContent ?? Object(result).structured_content
  if (ok !== true || !v.is(reportForm, report) || report.driver_version !== driverVersion)
    throw new Trouble('healthReport')
  const read = v.safeParse(v.array(checkForm), report.checks)
  const checks = new Map<string, Check>(read.success ? read.output.map((check) => [check.name, check]) : [])
  if (!read.success || checks.size !== read.output.length) throw new Trouble('healthCheck')

  const failed = REQUIRED.find((name) => checks.get(name)?.status !== 'pass')
  if (failed) throw new Trouble(troubleOf(checks.get(failed) ?? { name: failed }, compositor))
  if (report.overall !== 'ok')
    throw new Trouble(
      troubleOf(
        read.output.find(({ status }) => status === 'fail'),
        compositor,
      ),
    )
}

/** Whether a daemon on Wayland still reaches what it works with. Fails with what the person can do about it. */
export async function probeHealth({
  socketPath,
  driverVersion,
  compositor,
  ask,
}: {
  socketPath: string
  driverVersion: string
  compositor?: Compositor | undefined
  ask: AskDaemon
}): Promise<void> {
  const reply = await ask(socketPath, { method: 'call', name: 'health_report', args: {} })
  validateHealth(reply, driverVersion, compositor)
}
