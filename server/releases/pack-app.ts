import { cpSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'

const PROJECT = fileURLToPath(new URL('../../', import.meta.url))
const LEFT_OUT = ['node_modules', '.git', '.cache', 'docs', 'test']
/** So that its download takes a moment, as that of a real one does. */
const PADDING = Buffer.alloc(20_000_000, '#\n')

/** What a package knows of its makers. */
interface ReleaseSource {
  readonly feed: string
  readonly key: string
  readonly pkexec?: string
}

/** Copies this project as an app of this version, as it would lie in such a package. */
export function copyApp(
  folder: string,
  { version, packageType, source }: { version: string; packageType: string; source: ReleaseSource },
) {
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  cpSync(PROJECT, folder, { recursive: true, filter: (path) => !LEFT_OUT.includes(relative(PROJECT, path)) })
  symlinkSync(join(PROJECT, 'node_modules'), join(folder, 'node_modules'))
  const about = join(folder, 'package.json')
  writeFileSync(about, JSON.stringify({ ...JSON.parse(readFileSync(about, 'utf8')), version }))
  writeFileSync(join(folder, 'package-type'), `${packageType}\n`)
  writeFileSync(join(folder, 'release-source.json'), JSON.stringify(source))
}

/** An "AppImage": one file that starts the app in a folder. */
export function packAppImage(folder: string, runtime: readonly string[]): Buffer {
  const command = [join(folder, 'scripts/own-options'), ...runtime, join(folder, 'desktop/boot.js')]
  const script = `#!/bin/sh
export APPIMAGE="$(readlink -f "$0")"
exec ${command.map((part) => `'${part}'`).join(' ')} "$@"
`
  return Buffer.concat([Buffer.from(script), PADDING])
}

/** A "Debian package" for the system of `made-up-debian.ts`: it names the folder that the app is in. */
export const packDeb = (folder: string) => Buffer.concat([Buffer.from(`${folder}\n`), PADDING])
