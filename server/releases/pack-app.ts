import { cpSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'

const PROJECT = fileURLToPath(new URL('../../', import.meta.url))
const LEFT_OUT = ['node_modules', '.git', '.cache', 'docs', 'test']
/** So that its download takes a moment, as that of a real one does. */
const PADDING_BYTES = 20_000_000

/**
 * Makes an "AppImage" of this project: one file that starts a copy of it, which has a version of its own. `source` tells the
 * copy of releases.
 */
export function packApp({
  folder,
  version,
  source,
  runtime = [process.execPath, '--disable-sigusr1'],
}: {
  /** For the copy. */
  folder: string
  version: string
  source: { readonly feed: string; readonly key: string }
  runtime?: readonly string[]
}): Buffer {
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  cpSync(PROJECT, folder, {
    recursive: true,
    filter: (path) => !LEFT_OUT.includes(relative(PROJECT, path)),
  })
  symlinkSync(join(PROJECT, 'node_modules'), join(folder, 'node_modules'))
  const about = join(folder, 'package.json')
  writeFileSync(about, JSON.stringify({ ...JSON.parse(readFileSync(about, 'utf8')), version }))
  writeFileSync(join(folder, 'package-type'), 'AppImage\n')
  writeFileSync(join(folder, 'release-source.json'), JSON.stringify(source))
  const command = [join(folder, 'scripts/own-options'), ...runtime, join(folder, 'desktop/boot.js')]
  const script = `#!/bin/sh
export APPIMAGE="$(readlink -f "$0")"
exec ${command.map((part) => `'${part}'`).join(' ')} "$@"
`
  return Buffer.concat([Buffer.from(script), Buffer.alloc(PADDING_BYTES, '#\n')])
}
