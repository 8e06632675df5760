import { chmodSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'

/** A folder that only this user can write, by its real path. */
export function ownFolder(t: TestContext): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'driver-')))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

export const PROBES = [
  { label: 'display server', status: 'ok', message: 'X11 :0' },
  { label: 'X11 connection', status: 'ok', message: '' },
  { label: 'AT-SPI', status: 'ok', message: '' },
]

/** A driver that says of itself what a test wishes. `before` is done first, in the shell. */
export function makeDriver(
  path: string,
  {
    version = '0.63.3',
    manifest = {},
    report = {},
    before = '',
  }: { version?: string; manifest?: object; report?: object; before?: string } = {},
): string {
  const told = {
    schema_version: '1',
    binary_version: version,
    mcp_invocation: { command: path, args: ['mcp'] },
    ...manifest,
  }
  writeFileSync(
    path,
    `#!/bin/sh
${before}
case $1 in
  --version) echo 'cua-driver ${version}' ;;
  manifest) echo '${JSON.stringify(told)}' ;;
  doctor) echo '${JSON.stringify({ ok: true, probes: PROBES, ...report })}' ;;
esac`,
  )
  chmodSync(path, 0o755)
  return path
}
