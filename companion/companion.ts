import { homedir } from 'node:os'
import { join } from 'node:path'
import { createCodes } from './codes.ts'
import { controlRoutes } from './control.ts'
import { openDevices } from './devices.ts'
import { createDoor } from './door.ts'
import { createKeyChanges } from './key-changes.ts'
import { phoneRequests } from './phone-requests.ts'
import { createRelay } from './relay.ts'
import { createVisits } from './visits.ts'

const LOOPBACK = '127.0.0.1'

/** Answers phones where the person wants them, and the app everywhere. */
export function runCompanion({
  env,
  onMessage,
  post,
}: {
  env: NodeJS.ProcessEnv
  onMessage: (hear: (message: unknown) => void) => void
  post: (message: object) => void
}) {
  const folder = env.KIV_COMPANION_DIR || join(homedir(), '.marlzelk-companion')
  const devices = openDevices(join(folder, 'devices.json'))
  const relay = createRelay({ folder, post })
  const codes = createCodes()
  const keyChanges = createKeyChanges(post)
  const tokens = { server: '', control: '' }
  const visits = createVisits()
  const phones = (from: 'near' | 'anywhere') =>
    phoneRequests({
      ...{ from, devices, codes, visits, saveKey: keyChanges.ask },
      server: { port: Number(env.KIV_PORT), token: () => tokens.server },
      version: env.KIV_APP_VERSION,
    })

  // Phones come no further than this computer unless somebody tries out how they would.
  const port = Number(env.KIV_COMPANION_PORT)
  const near = createDoor(phones('near'), { host: env.KIV_TEST_COMPANION_HOST || LOOPBACK, port })
  const control = createDoor(
    controlRoutes({
      ...{ devices, codes, visits, near, port },
      token: () => tokens.control,
      routes: (env.KIV_COMPANION_ROUTES ?? '').split(','),
    }),
    { host: LOOPBACK, port: Number(env.KIV_CONTROL_PORT) },
  )

  onMessage((message) => {
    const { type, token, controlToken } = { ...(message as Readonly<Record<string, unknown>> | undefined) }
    if (type !== 'marlzelk:companion-mutation-token') {
      keyChanges.hear(message)
      relay.hear(message)
      return
    }
    Object.assign(tokens, { server: token, control: controlToken })
    createDoor(phones('anywhere'), { path: env.KIV_COMPANION_INTERNAL_ORIGIN }).open()
    control.open()
  })
}
