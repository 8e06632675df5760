import { join } from 'node:path'
import { onFirstUse } from '../../../ground/first-use.ts'
import { toldError } from '../../../ground/full-disk.ts'
import type { Log } from '../../../ground/log.ts'
import { reasonOf } from '../../../ground/steps.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import type { ConnectionStore } from '../connection-store.ts'
import { createHelperRestarts } from '../helper-restarts.ts'
import type { PlatformControl } from '../platform-control.ts'
import { removeLeftStages, removeStage, type Stage, stageDriver } from './appimage-stage.ts'
import { unsupportedDesktop } from './desktop-support.ts'
import { probeHyprlandPlugin } from './hyprland.ts'
import { createLinuxRuntime, type LinuxRuntime } from './linux-runtime.ts'
import { createOptIn } from './opt-in.ts'
import { type LinuxConnection, type LocalControlStatus, publicStatus } from './runtime-records.ts'
import { createUnavailableRuntime } from './unavailable-runtime.ts'

/** The person turns it on and off, and a driver that dies is started again. */
export function createLinuxControl({
  store,
  changed,
  path,
  resources,
  packaged,
  env,
  t,
  log,
}: {
  store: ConnectionStore
  changed(record: LinuxConnection): void
  path(name: string): string
  resources: string
  packaged: boolean
  env: NodeJS.ProcessEnv
  t: NativeText
  log: Log
}): PlatformControl {
  const optIn = createOptIn(path('cua-local-control.json'))
  const restarts = createHelperRestarts({
    restart: async () => (await (await runtime.open()).retry()).status === 'ready',
    // The runtime has said why already.
    report() {},
    log,
  })
  /** The desktop lacks only what the person can add while the app runs. */
  let awaitsPlugin = false
  let stage: Stage | undefined
  let runtime = onFirstUse(load)

  async function load(): Promise<LinuxRuntime> {
    const reason = unsupportedDesktop(env, await probeHyprlandPlugin(env))
    awaitsPlugin = reason?.reasonCode === 'linux-hyprland-plugin-required'
    if (reason) {
      const { compositor } = reason
      return createUnavailableRuntime({ store, optIn, forget: !awaitsPlugin, changed, reason, compositor, log })
    }
    try {
      return createLinuxRuntime({
        store,
        optIn,
        changed: follow,
        env: { ...env, MARLZELK_APP_FOLDER: resources },
        bundled: bundledDriver(),
      })
    } catch (error) {
      log(`Bundled Linux driver failed integrity validation: ${reasonOf(error)}`)
      return createUnavailableRuntime({ store, optIn, changed, log })
    }
  }

  function bundledDriver(): string | undefined {
    if (!packaged || env.CUA_DRIVER_PATH) return undefined
    if (!env.APPIMAGE) return join(resources, 'cua-linux-x64/cua-driver')
    if (!stage) {
      removeLeftStages()
      stage = stageDriver({ resources })
    }
    return stage.driverPath
  }

  function follow(record: LinuxConnection) {
    changed(record)
    if (record.status === 'ready') restarts.started()
    if (record.reasonCode === 'daemon-exited')
      restarts.exited(`exit ${record.exitCode ?? record.exitSignal ?? 'unknown'}`)
  }

  /** What the person asks for ends the attempts of before. They read how it stands, also when it fails. */
  const asked = (name: 'enable' | 'disable' | 'retry') => async (): Promise<LocalControlStatus> => {
    restarts.reset()
    const looksAgain = awaitsPlugin && name !== 'disable'
    if (looksAgain) runtime = onFirstUse(load)
    const opened = await runtime.open()
    try {
      // One that was just made has not read yet that the person turned it on.
      return publicStatus(await (looksAgain && name === 'retry' ? opened.initialize() : opened[name]()))
    } catch (error) {
      log(`Linux ${name} failed: ${reasonOf(error)}`)
      return { ...publicStatus(opened.connection()), message: toldError(error, t) }
    }
  }

  return {
    start: async () => (await runtime.open()).initialize(),
    async stop() {
      restarts.reset()
      await (await runtime.opening())?.shutdown()
      if (stage) removeStage(stage)
      stage = undefined
    },
    enable: asked('enable'),
    retry: asked('retry'),
    choice: {
      status: async () => publicStatus((await runtime.open()).connection()),
      disable: asked('disable'),
    },
  }
}
