import { type ChildProcessByStdio, spawn } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { createHelperLines } from './helper-lines.ts'
import { makeSessionFolder } from './session-folder.ts'
import type { SpeechWishes, StartHelper } from './speech.ts'

/** The second is for languages that the first has no recogniser for. */
const SCRIPTS = {
  'speech-helper-windows.ps1': 'speech-helper.ps1',
  'speech-helper-windows-onecore.ps1': 'speech-helper-onecore.ps1',
}

/** On Windows, PowerShell runs the system's recogniser. It ends when its input does, and so with this app. */
export function windowsHelper({
  resources,
  temp,
  systemRoot = 'C:\\Windows',
}: {
  /** Where the scripts are. */
  resources: string
  /** The system's folder for what is soon of no use. */
  temp: string
  systemRoot?: string | undefined
}): StartHelper {
  const powershell = join(systemRoot, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')

  return (wishes, events) => {
    let folder: ReturnType<typeof makeSessionFolder> | undefined
    let child: ChildProcessByStdio<Writable, Readable, null> | undefined
    const ended = Promise.withResolvers<void>()
    try {
      folder = makeSessionFolder(temp)
      // The app's own may lie in its archive, where PowerShell can't read.
      for (const [from, to] of Object.entries(SCRIPTS))
        writeFileSync(folder.file(to), readFileSync(join(resources, from)))
      child = start(powershell, folder.file('speech-helper.ps1'), wishes)
    } catch {
      over(() => events.failed('helper-start-failed'))
      return { stop() {}, finish() {}, ended: ended.promise }
    }
    const { stdin, stdout } = child
    const lines = createHelperLines(events.line)
    stdin.on('error', () => {}) // It has just ended.
    stdout.on('data', lines.take)
    child.on('error', () => over(() => events.failed('helper-start-failed')))
    child.on('close', (code) => {
      lines.end()
      over(() => events.exited(code))
    })
    return {
      stop: () => void child.kill(),
      finish: () => void stdin.write('finish\n'),
      ended: ended.promise,
    }

    function over(tell: () => void) {
      folder?.clear()
      tell()
      ended.resolve()
    }
  }
}

const start = (powershell: string, script: string, { endpointMs }: SpeechWishes) =>
  spawn(
    powershell,
    [
      ...['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass'],
      ...['-File', script, '-EndpointMs', String(endpointMs)],
    ],
    { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true },
  )
