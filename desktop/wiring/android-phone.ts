import { isWithin } from '../ground/clock.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { guard, isLocalSender } from '../pages/senders/local-origin.ts'
import { addOwnListeners } from '../this-computer/server-child/own-listeners.ts'
import type { createAndroidDeviceController } from '../viewers/android-phone/android-phone.ts'
import type { Ground } from './ground.ts'

/** Where the bridge to phones listens, and where else it can. Whoever reaches that can do anything on them. */
const USUAL_PORT = 5037
const OTHER_PORTS = [15_037, 25_037]
/** A look at who listens there keeps the app for 20 ms, and the page asks for two pictures a second. */
const LOOK_MS = 5_000

type Phone = ReturnType<typeof createAndroidDeviceController>

/** This computer's page sees the phone that is plugged in, and works on it. */
export function wireAndroidPhone({ shell, env }: Ground) {
  const usual = Number(env.ANDROID_ADB_SERVER_PORT) || USUAL_PORT
  const ports = [usual, ...OTHER_PORTS]
  addOwnListeners(ports)
  let looked: { readonly at: number; readonly way: readonly string[] } | undefined
  /** Whoever began a bridge sees the phone's screen, and hears what is typed there: never by that of another user. */
  function way() {
    if (!looked || !isWithin(LOOK_MS, looked.at, Date.now())) looked = { at: Date.now(), way: look() }
    return looked.way
  }
  function look() {
    const port = ports.find((one) => !['127.0.0.1', '::1'].some((address) => shell.isAnothers(address, one)))
    if (port === undefined) throw new Error('Other users of this computer have all ports of the Android debug bridge')
    return port === usual ? [] : ['-P', String(port)]
  }
  const { open } = onFirstUse(async () => {
    const [{ createAndroidDeviceController }, { resolveAdbBinary }] = await Promise.all([
      import('../viewers/android-phone/android-phone.ts'),
      import('../viewers/android-phone/adb-path.ts'),
    ])
    const resourcesPath = shell.life.folder('resources')
    return createAndroidDeviceController({ env, findAdb: () => resolveAdbBinary({ env, resourcesPath }), way })
  })
  const answers: Readonly<Record<string, (phone: Phone, ...values: unknown[]) => unknown>> = {
    'android-device:status': (phone) => phone.status({ fresh: true }),
    'android-device:frame': (phone, serial) => phone.frame(serial),
    'android-device:input': (phone, serial, payload) => {
      looked = undefined
      return phone.input(serial, payload)
    },
  }
  for (const [channel, answer] of Object.entries(answers))
    shell.hub.answer(
      channel,
      guard(
        (from) => from.frame?.main === true && isLocalSender(from),
        'Android device access is limited to the local app',
        async (_, ...values) => answer(await open(), ...values),
      ),
    )
}
