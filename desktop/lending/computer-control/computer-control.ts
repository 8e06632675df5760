import type { Log } from '../../ground/log.ts'
import { reasonOf, runSteps, type Step } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { CuaConnection } from '../../pages/capabilities/driver-connection.ts'
import { createConnectionStore } from './connection-store.ts'
import { driverProgram, type Place } from './hosted/driver-program.ts'
import { createHostedControl } from './hosted/hosted-control.ts'
import { createLinuxControl } from './linux/linux-control.ts'
import type { LocalControlStatus } from './linux/runtime-records.ts'
import { permissionsReport } from './permissions-report.ts'
import type { PlatformControl } from './platform-control.ts'

const UNSUPPORTED: LocalControlStatus = {
  enabled: false,
  status: 'unavailable',
  reasonCode: 'unsupported-platform',
}

/** Lets bots see this computer's screen and drive it, by whatever way this system has. Others learn of it from one record. */
export function createComputerControl({
  place,
  path,
  followers,
  t,
  log,
}: {
  place: Place
  /** The file of this name in the app's own data. */
  path(name: string): string
  /** Who hears of each new record, in their order. */
  followers: readonly Step<[CuaConnection]>[]
  t: NativeText
  log: Log
}) {
  const store = createConnectionStore({ path: path('cua-connection.json'), log })
  const changed = (record: CuaConnection) => runSteps(followers, log, record)
  const control = choose()

  function choose(): PlatformControl | undefined {
    const { platform, env, packaged, folder } = place
    if (platform === 'linux')
      return createLinuxControl({ store, changed, path, resources: folder('resources'), packaged, env, t, log })
    if (platform !== 'darwin' && platform !== 'win32') return undefined
    return createHostedControl({
      place: { ...place, platform },
      publish(next) {
        // What doesn't work doesn't work on a full disk either.
        if (next.mode === 'unavailable') store.persistEnd(next)
        else store.persist(next)
        changed(next)
        return next
      },
      hadConnection: () => store.get() !== undefined,
      log,
    })
  }

  const unsupported = async () => UNSUPPORTED
  return {
    connection: store.get,
    async start() {
      try {
        await control?.start()
      } catch (error) {
        // As on a full disk. Without a word of that, it would be about to start for ever.
        const failed = { mode: 'unavailable', reason: reasonOf(error) } as const
        store.persistEnd(failed)
        changed(failed)
        throw error
      }
    },
    stop: async () => control?.stop(),
    /** The person asks for it, wherever they do. */
    request: async () => control?.enable(),
    permissions: () => permissionsReport(driverProgram(place)),
    status: control?.choice?.status ?? unsupported,
    enable: control?.choice ? control.enable : unsupported,
    disable: control?.choice?.disable ?? unsupported,
    retry: control?.retry ?? unsupported,
  }
}
