import { execFile } from 'node:child_process'
import { copyFileSync, mkdirSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'

const execute = promisify(execFile)
const SOURCE = 'speech-helper.swift'
const ABOUT = 'speech-helper-Info.plist'
/** What the helper may use. A release is signed anew. */
const RIGHTS = 'speech-helper-entitlements.plist'
const PROCESSORS = ['arm64', 'x86_64']

interface Places {
  /** The folder of the helper's source. */
  readonly sources: string
  /** The app that it becomes. */
  readonly bundle: string
}

const programIn = (bundle: string) => join(bundle, 'Contents/MacOS/speech-helper')

/** Makes the macOS helper from its source, unless it is newer than that. */
export async function renewSpeechHelper({ sources, bundle }: Places) {
  const newest = Math.max(...[SOURCE, ABOUT].map((name) => statSync(join(sources, name)).mtimeMs))
  const made = statSync(programIn(bundle), { throwIfNoEntry: false })
  if (!made || made.mtimeMs < newest) await buildSpeechHelper({ sources, bundle })
}

/** One app for both kinds of Mac. A plain compile would make it for this one alone. */
async function buildSpeechHelper({ sources, bundle }: Places) {
  const program = programIn(bundle)
  mkdirSync(dirname(program), { recursive: true })
  copyFileSync(join(sources, ABOUT), join(bundle, 'Contents/Info.plist'))
  const halves = PROCESSORS.map((processor) => ({ processor, half: `${program}-${processor}` }))
  for (const { processor, half } of halves) {
    const target = ['-O', '-target', `${processor}-apple-macos12`, '-o', half]
    await execute('/usr/bin/swiftc', [...target, join(sources, SOURCE)], { timeout: 120_000 })
  }
  const files = halves.map(({ half }) => half)
  await execute('/usr/bin/lipo', ['-create', ...files, '-output', program], { timeout: 60_000 })
  for (const file of files) rmSync(file)
  const { stdout } = await execute('/usr/bin/lipo', ['-archs', program], { timeout: 60_000 })
  const there = stdout.trim().split(/\s+/)
  if (!PROCESSORS.every((processor) => there.includes(processor)))
    throw new Error(`speech helper is not universal: ${stdout.trim()}`)
  const signed = ['--force', '--deep', '--sign', '-', '--options', 'runtime', '--entitlements', join(sources, RIGHTS)]
  await execute('/usr/bin/codesign', [...signed, bundle], { timeout: 30_000 })
}
