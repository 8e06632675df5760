import { realpathSync } from 'node:fs'
import * as v from 'valibot'
import { isRecord } from '../../../ground/forms.ts'
import type { Discovered, DriverSource } from './discover-driver.ts'
import type { FileIdentity } from './file-identity.ts'
import { Trouble } from './reasons.ts'
import type { RunDriver } from './run-driver.ts'
import { type Refusal, refuse } from './validate-driver.ts'

/** The one that this app is made for. */
export const CERTIFIED_DRIVER_VERSION = '0.63.3'
const MANIFEST_SCHEMA = '1'

export type Session = 'x11' | 'wayland'

const probeForm = v.object({
  label: v.string(),
  status: v.picklist(['ok', 'warn', 'err']),
  message: v.string(),
  detail: v.fallback(v.optional(v.string()), undefined),
})
export type DoctorProbe = v.InferOutput<typeof probeForm>
const reportForm = v.object({ ok: v.boolean(), probes: v.array(v.unknown()) })
const invocation = v.object({ command: v.string(), args: v.strictTuple([v.literal('mcp')]) })

export interface CheckedDriver {
  readonly status: 'ready'
  readonly path: string
  readonly source: DriverSource
  readonly fileIdentity: FileIdentity
  readonly driverVersion: string
  readonly manifestSchema: string
  readonly mcp: { readonly command: string; readonly args: readonly string[] }
  readonly doctor: {
    readonly ok: true
    readonly probes: readonly DoctorProbe[]
    readonly warnings: readonly DoctorProbe[]
  }
}

/** "0.63.3", also where the program's name stands before it. */
const parseVersion = (text: string) => /(?:cua-driver\s+)?(\d+\.\d+\.\d+)/i.exec(text.trim())?.[1]

/** Whether the system's own driver will do: one of the same kind, no older than the certified one. */
export function isCompatibleVersion(version: string): boolean {
  if (!/^\d+\.\d+\.\d+$/.test(version)) return false
  const [major, minor, patch = 0] = version.split('.').map(Number)
  const [ownMajor, ownMinor, ownPatch = 0] = CERTIFIED_DRIVER_VERSION.split('.').map(Number)
  return major === ownMajor && minor === ownMinor && patch >= ownPatch
}

const unsupported = (version: unknown) => ({ version: version ?? 'unknown', certified: CERTIFIED_DRIVER_VERSION })

function readObject(text: string, what: string): Readonly<Record<string, unknown>> {
  let read: unknown
  try {
    read = JSON.parse(text)
  } catch {
    throw new Trouble('noJson', { what })
  }
  if (!isRecord(read)) throw new Trouble('noObject', { what })
  return read
}

/** How bots' programs start this driver. The command is the file that was checked, whatever the driver says. */
function validateManifest(manifest: Readonly<Record<string, unknown>>, path: string, version: string) {
  if (manifest.schema_version !== MANIFEST_SCHEMA)
    throw new Trouble('manifestSchema', { schema: manifest.schema_version ?? 'unknown' })
  if (manifest.binary_version !== version) throw new Trouble('version', unsupported(manifest.binary_version))
  if (!v.is(invocation, manifest.mcp_invocation)) throw new Trouble('mcpContract')
  let command: string
  try {
    command = realpathSync(manifest.mcp_invocation.command)
  } catch {
    throw new Trouble('mcpMissing')
  }
  if (command !== path) throw new Trouble('mcpOther')
  return { command: path, args: ['mcp'] }
}

/** What the driver found when it looked at the desktop. */
function validateDoctor(report: unknown, session: Session): CheckedDriver['doctor'] {
  if (!v.is(reportForm, report)) throw new Trouble('doctorReport')
  const read = v.safeParse(v.array(probeForm), report.probes)
  if (!read.success) throw new Trouble('doctorProbe')
  const probes = read.output.map(({ detail, ...probe }) => (detail === undefined ? probe : { ...probe, detail }))
  const labelled = new Map(probes.map((probe) => [probe.label, probe]))
  const isFine = (label: string, start = '') => {
    const probe = labelled.get(label)
    return probe?.status === 'ok' && probe.message.startsWith(start)
  }
  const inX11 = session === 'x11'
  const troubles = [
    ['doctorError', !report.ok || probes.some(({ status }) => status === 'err')],
    ['noWayland', !inX11 && !isFine('display server', 'Wayland')],
    ['noXorg', inX11 && !isFine('display server', 'X11 ')],
    ['noXorgSession', inX11 && !labelled.has('X11 connection')],
    ['noAccessibility', !isFine('AT-SPI')],
  ] as const
  const [trouble] = troubles.find(([, isThere]) => isThere) ?? []
  if (trouble) throw new Trouble(trouble, {}, { probes })
  return { ok: true, probes, warnings: probes.filter(({ status }) => status === 'warn') }
}

/** Asks a driver who it is, how it is used and whether it can work here. */
export async function checkDriver({
  found: { path, source, fileIdentity },
  session,
  env,
  run,
  accepts,
}: {
  found: Discovered
  session: Session
  env: Record<string, string>
  run: RunDriver
  accepts: (version: string) => boolean
}): Promise<CheckedDriver | Refusal> {
  const about = { path, source }
  const told = await run(path, ['--version'], env)
  const driverVersion = parseVersion(told.stdout.trim() || told.stderr)
  if (told.exitCode !== 0 || !driverVersion || !accepts(driverVersion))
    return refuse('version', unsupported(driverVersion), { ...about, ...(driverVersion && { driverVersion }) })

  const described = await run(path, ['manifest'], env)
  if (described.exitCode !== 0) return refuse('manifest', {}, about)
  const manifest = readObject(described.stdout, 'Cua Driver manifest')
  const mcp = validateManifest(manifest, path, driverVersion)

  const examined = await run(path, ['doctor', '--json'], env)
  const report = readObject(examined.stdout, 'Cua Driver doctor')
  if (examined.exitCode !== 0 && report.ok !== false) return refuse('doctor', {}, about)
  const doctor = validateDoctor(report, session)
  return { status: 'ready', ...about, fileIdentity, driverVersion, manifestSchema: MANIFEST_SCHEMA, mcp, doctor }
}
