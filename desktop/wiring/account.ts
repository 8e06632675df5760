import { hostname } from 'node:os'
import type { AppWindow } from '../../platform/windows.ts'
import type { AccountChannel, CloudAccountClient, CloudAccountOptions } from '../cloud/cloud-account/cloud-account.ts'
import { cloudOnThisComputer, cloudTarget } from '../cloud/cloud-account/cloud-target.ts'
import type { SavedSignInStore } from '../cloud/cloud-account/session-reads.ts'
import type { CloudAccountState } from '../cloud/clouds/account-state.ts'
import { createCloudFocusWake } from '../cloud/clouds/focus-wake.ts'
import {
  cloudUnreachableText,
  myCloudOrigin,
  type RememberedCloudHome,
  rememberedCloudHome,
} from '../cloud/clouds/my-cloud.ts'
import { asleepAnswer, createCloudPowerGate } from '../cloud/clouds/power-gate.ts'
import { isWithin, realClock, wait } from '../ground/clock.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { Fetch } from '../ground/requests.ts'
import type { Guard } from '../pages/senders/local-origin.ts'
import { wireCloudLook } from './cloud-look.ts'
import { wireCloudSessions } from './cloud-sessions.ts'
import type { Ground } from './ground.ts'
import type { wireLocalServer } from './local-server.ts'

/** What waits for the restored sign-in waits no longer than this. */
const RESTORED_WAIT_MS = 5_000
/** How long the service's word of My Cloud counts as its word of now. */
const JUST_SAID_MS = 5_000
/** A quit waits so long for the service to hear of a sign-out. */
const REVOCATION_WAIT_MS = 2_500

/** The channels of the person's account. Pages send nothing on them. */
const channels: Readonly<Record<string, AccountChannel>> = {
  'cloud-account:state': (account) => account.state(),
  'cloud-account:begin': (account) => account.begin(),
  'cloud-account:signInAgain': (account) => account.signInAgain(),
  'cloud-account:reopen': (account) => account.reopen(),
  'cloud-account:cancel': (account) => account.cancel(),
  'cloud-account:refresh': (account) => account.refresh(),
  'cloud-account:openDashboard': (account) => account.openDashboard(),
  'cloud-account:resetSaved': (account) => account.resetSaved(),
}

/** The client of the account in use, and what others are made and kept with. */
interface SignIns {
  readonly client: CloudAccountClient
  readonly makeClient: (needs: Pick<CloudAccountOptions, 'store' | 'onState'>) => CloudAccountClient
  readonly active: SavedSignInStore
  readonly saved: SavedSignInStore
  readonly origin: string
}

/** The person's account with the hosted service. It loads once the first page is on its way, and others wait for it. */
export function wireAccount({
  shell,
  env,
  path,
  isRemoteClient,
  appWindows,
  places,
  cookieRequests,
  localServer,
  mainWindow,
  moving,
  wanted,
  tell,
  t,
  log,
}: Ground & {
  localServer: ReturnType<typeof wireLocalServer>
  mainWindow: () => AppWindow | undefined
  /** Bots on their way go by what the service says, whoever looks. */
  moving: () => boolean
  /** Whether background work waits for My Cloud to wake. */
  wanted: () => boolean
}) {
  const { life, profiles, secrets, desk, hub, power } = shell
  const { includedX, includedPages } = localServer.facts
  const allowed = () => cloudOnThisComputer({ packaged: life.facts.packaged, isRemoteClient, env })
  const opened = Promise.withResolvers<SignIns>()
  const restored = Promise.withResolvers<void>()
  /** It is known who is signed in, also while the service says nothing. */
  const told = Promise.withResolvers<void>()
  let account: CloudAccountClient | undefined
  let wasRestored = false
  let remembered: RememberedCloudHome | undefined

  const isRestored = () => wasRestored || !allowed()

  /** Says whether background work may call My Cloud now. */
  const gate = createCloudPowerGate({ power: () => account?.power(), wanted })
  const focusWake = createCloudFocusWake({
    env,
    account: () => account,
    file: jsonFile(path('cloud-focus-wake.json')),
    log,
  })
  const myCloud = () => myCloudOrigin({ account, remembered, isRemoteClient })
  const look = wireCloudLook({ path, env, places, client: () => account, myCloud, t })
  const sessions = wireCloudSessions({ shell, client: () => account, myCloud, gate })

  const attended = () => {
    const window = mainWindow()
    const shown = window?.alive() && window.state().visible && !window.state().minimised
    return shown || moving() || appWindows.all().some((other) => other.state().focused)
  }

  async function open() {
    const [{ createCloudAccountClient }, { createCodeAllowance }, { createEncryptedRecord }] = await Promise.all([
      import('../cloud/cloud-account/cloud-account.ts'),
      import('../cloud/cloud-account/code-allowance.ts'),
      import('../this-computer/credentials/encrypted-record.ts'),
    ])
    const { origin, file, saved, codes } = cloudTarget(env)
    const allowance = createCodeAllowance({ file: jsonFile(path(codes)), t })
    const store = (name: string) => createEncryptedRecord({ file: path(name), secrets, what: 'sign-in' })
    const makeClient = (needs: Pick<CloudAccountOptions, 'store' | 'onState' | 'attended' | 'awaitingWake'>) =>
      createCloudAccountClient({
        // Whoever knows the code of a sign-in could approve it for an account of their own, and get all that moves there.
        openBrowser: desk.openLink,
        platform: process.platform,
        deviceName: hostname().slice(0, 100) || t('native.accounts.myComputer'),
        appVersion: life.facts.version,
        origin,
        env,
        fetch: profiles.get().fetch,
        codes: allowance,
        t,
        log,
        ...needs,
      })
    const active = store(file)
    const onState = (state: CloudAccountState) => {
      told.resolve()
      tell.accountChanged(state)
    }
    const client = makeClient({ store: active, attended, awaitingWake: gate.awaiting, onState })
    return { client, makeClient, active, saved: store(saved), origin }
  }

  const freshen = () => void account?.freshen()
  power.on('resume', freshen)
  power.on('unlock', freshen)

  let started: Promise<void> | undefined
  async function start() {
    if (!allowed()) return
    const signIns = await open()
    account = signIns.client
    opened.resolve(signIns)
    const done = () => {
      wasRestored = true
      restored.resolve()
      told.resolve()
    }
    account.start().then(done, done)
  }

  async function whenOpen() {
    if (!allowed()) throw new Error(t('native.cloud.needsDesktop'))
    return (await opened.promise).client
  }

  function answer(guard: Guard, more: Readonly<Record<string, AccountChannel>>) {
    for (const [channel, run] of Object.entries(more)) {
      hub.answer(
        channel,
        guard(channel, async (from, ...values) => run(await whenOpen(), from, ...values)),
      )
    }
  }

  return {
    /** Whether this computer may have an account. */
    allowed,
    /** Restores the saved sign-in, once. Without one, the service is asked nothing. */
    start() {
      started ??= start()
      return started
    },
    serve(guard: Guard, { signOut }: { signOut: (account: CloudAccountClient) => unknown }) {
      answer(guard, { ...channels, 'cloud-account:signOut': signOut })
    },
    /** Answers more of the account's channels. */
    answer,
    watch(window: AppWindow) {
      for (const event of ['show', 'restore', 'focus'] as const) window.on(event, freshen)
      const showingCloud = () => !window.page.loading() && URL.parse(window.page.url())?.origin === myCloud()
      window.on('focus', () => {
        includedX.retryNow()
        includedPages.retryNow()
        const { visible, minimised } = window.state()
        focusWake.focused({ shown: visible && !minimised, showingCloud: showingCloud() })
      })
      window.on('blur', () => focusWake.blurred({ showingCloud: showingCloud() }))
    },
    /** My Cloud's address stays known while the service says nothing. */
    remember(state: CloudAccountState) {
      remembered = rememberedCloudHome(remembered, state)
    },
    /** None before the launch came to it, nor where this computer may have no account. */
    client: () => account,
    /** Once it is there. Fails where there can be none. */
    opened: whenOpen,
    /** What the accounts on this computer are kept with, once it is known who is signed in. */
    async signIns() {
      await told.promise
      return opened.promise
    },
    gate,
    /** Whether a Cloud answers that it is going to sleep. Of My Cloud, everybody who asks the gate then knows it. */
    fallsAsleep(answer: Pick<Response, 'status' | 'headers'>, origin = myCloud()) {
      const falls = asleepAnswer(answer)
      if (falls && origin === myCloud()) gate.hold()
      return falls
    },
    /** Asks the service how My Cloud is, unless it has only just said so. False when it doesn't answer. */
    async powerChecked(): Promise<boolean> {
      const hasJustSaid = () => isWithin(JUST_SAID_MS, account?.state().verifiedAt ?? 0, Date.now())
      if (!hasJustSaid()) await account?.refresh()
      return hasJustSaid()
    },
    /** My Cloud's address, by the sign-in. */
    myCloud,
    /** What the person calls it. */
    look,
    /** For work at the person's Clouds. */
    sessions,
    /** Signs the window in anew at a Cloud of the person's own that doesn't know it any more. Answers whether it did. */
    async reconnectCloud(origin: string): Promise<boolean> {
      if (!account) return false
      const { pairHome, otherOwnCloudAt } = account
      const change = cookieRequests.untilChange()
      const fetch: Fetch = (url, { signal, ...init }) =>
        cookieRequests.fetch(url, { ...init, signal: signal ? AbortSignal.any([signal, change]) : change })
      const { signInCloudSession } = await import('../cloud/clouds/pairing-grant.ts')
      const other = otherOwnCloudAt(origin)
      const mine = other ? origin : myCloud()
      return signInCloudSession({ origin, mine, pair: () => pairHome(other?.id, 'work'), fetch })
    },
    isRestored,
    /** Settles once the saved sign-in was restored, and with one the service answered or didn't. */
    restored: restored.promise,
    restoring: () => (isRestored() ? undefined : Promise.race([told.promise, wait(realClock, RESTORED_WAIT_MS)])),
    unreachableCause: (origin: string) => cloudUnreachableText(account?.state(), origin, t),
    stops: [
      { name: 'saved sign-in', run: () => account?.removal() },
      { name: 'sign-out', run: () => account?.revocation(), limitMs: REVOCATION_WAIT_MS },
    ],
  }
}
export type Account = ReturnType<typeof wireAccount>
