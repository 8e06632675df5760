import { execFile } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join, normalize, sep } from 'node:path'
import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'

/** A browser without such a script would start, and never answer. */
const ANSWER_MS = 10_000

const readManifest = cleaner(v.object({ chrome: v.object({ executable: v.pipe(v.string(), v.nonEmpty()) }) }))

/** The browser without a window that the app brings, if it does. Nothing outside of its own folder counts. */
export function bundledBrowser(folder: string | undefined): string | undefined {
  if (!folder) return undefined
  try {
    const manifest = readManifest(JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8')))
    const program = manifest && normalize(join(folder, manifest.chrome.executable))
    return program?.startsWith(normalize(folder + sep)) && existsSync(program) ? program : undefined
  } catch {
    return undefined
  }
}

/** Whether the browser can be kept to its own folder here, by its start script's own word. */
export const canBeKeptIn = (program: string): Promise<boolean> =>
  new Promise((settle) => {
    execFile(program, ['--can-start'], { timeout: ANSWER_MS }, (error) => settle(error === null))
  })

const KEYS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '--use-mock-keychain',
  linux: '--password-store=basic',
}

/** What its start script is given, which adds a proxy. All that its pages ask for goes by that, this computer's own sites too. */
export function browserArguments(folder: string, platform = process.platform): string[] {
  const keys = KEYS[platform]
  return [
    `--user-data-dir=${folder}`,
    '--remote-debugging-address=127.0.0.1',
    '--remote-debugging-port=0',
    '--proxy-bypass-list=<-loopback>',
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--no-first-run',
    '--no-default-browser-check',
    '--mute-audio',
    // Its own would be so small that many sites take it for a phone.
    '--window-size=1280,720',
    ...(keys ? [keys] : []),
    'about:blank',
  ]
}
