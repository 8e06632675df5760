import { spawn } from 'node:child_process'
import { calmFile } from '../ground/calm-file.ts'
import { jsonFile } from '../ground/json-file.ts'
import { tellThisComputer } from '../places/switching/shown-page.ts'
import { createForegroundWatcher } from '../presence/observation/foreground-watcher.ts'
import { createRoutineObservation } from '../presence/observation/routine-observation.ts'
import type { Everywhere } from './everywhere.ts'

const PAUSES = [
  ['suspend', 'resume', 'sleep'],
  ['lock', 'unlock', 'lock'],
] as const

export function openObservation({
  shell: { power },
  env,
  file,
  localServer,
  mainWindow,
  isRemoteClient,
  log,
}: Everywhere & { file: string }) {
  // Plays the helper of macOS where there is none.
  const { KIV_FOREGROUND_HELPER: standIn } = env
  const observation = createRoutineObservation({
    file: calmFile(jsonFile(file)),
    idleSeconds: power.idle,
    foreground: createForegroundWatcher({
      platform: standIn ? 'darwin' : process.platform,
      spawn: (program, args, options) => spawn(standIn || program, args, options),
      parentPid: process.pid,
      log,
    }),
    request: localServer.request,
    available: () => !isRemoteClient(),
    changed: (view) => tellThisComputer(mainWindow.current(), 'routine-observation:changed', view),
    log,
  })
  if (power.screenLocked()) observation.suspend('lock')
  for (const [begins, ends, reason] of PAUSES) {
    power.on(begins, () => observation.suspend(reason))
    power.on(ends, () => observation.resume(reason))
  }
  return observation
}
