import { hostname } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { cloudTarget } from '../cloud/cloud-account/cloud-target.ts'
import { CloudAsleepError } from '../cloud/clouds/power-gate.ts'
import { createAccountFolders } from '../files-sync/account-folders.ts'
import { type CloudFiles, openCloudFiles } from '../files-sync/cloud-files.ts'
import { createFilesChannels } from '../files-sync/files-channels.ts'
import type { FilesLending } from '../files-sync/lent-copies/lending.ts'
import { isWithin } from '../ground/clock.ts'
import type { Fetch } from '../ground/requests.ts'
import { activeRemote } from '../ground/saved-places/environments.ts'
import { reasonOf } from '../ground/steps.ts'
import { createTurns } from '../ground/turns.ts'
import { tellThisComputer } from '../places/switching/shown-page.ts'
import type { Everywhere } from './everywhere.ts'

/** A Cloud that has answered so lately doesn't sleep. */
const AWAKE_MS = 90_000
/** A window that My Cloud doesn't know is signed in there no more often. */
const SIGN_IN_AGAIN_MS = 10 * 60_000

const diskProgram = fileURLToPath(new URL('../lending/away/files-program.ts', import.meta.url))

export interface OpenFilesSyncNeeds extends Everywhere {
  readonly lending: FilesLending
}

/** The files of whoever is signed in: each account has its own folders, and none of them reaches another one's Cloud. */
export function openFilesSync({
  shell,
  env,
  places,
  cookieRequests,
  ownFolders,
  mainWindow,
  account,
  switching,
  lending,
  t,
  log,
}: OpenFilesSyncNeeds) {
  const { life, desk, power, startChild } = shell
  const folders = createAccountFolders(join(life.folder('data'), cloudTarget(env).sync))
  const signedIn = () => account.client()?.state().account?.id
  let started = false
  let files: CloudFiles | undefined
  let folder = folders.root
  /** Whose folder it is. */
  let owner = folders.rootOwner() ?? undefined
  let origin: string | undefined
  const turns = createTurns()
  let lent: string | undefined

  const myCloud = () => (owner !== undefined && owner === signedIn() ? account.myCloud() : undefined)

  /** As another account takes over, its Cloud gets nothing of this one's folders. */
  const ownLending: FilesLending = {
    ...lending,
    now: () => (myCloud() === undefined ? undefined : lending.now()),
    takesMore: () => myCloud() !== undefined && lending.takesMore(),
  }

  /** A paid plan's disk grows as it fills. */
  function cloudGrowsTo(): number | undefined {
    const { status, entitlement, machine } = account.client()?.state() ?? {}
    const isPaid = status === 'connected' && entitlement?.plan === 'pro'
    return isPaid && machine?.disk ? machine.disk.maxGb * 2 ** 30 : undefined
  }

  function documents(): string {
    try {
      return life.folder('documents')
    } catch {
      return join(life.folder('home'), 'Documents')
    }
  }

  /** Fails where what is known of them can't be read now. Whoever needs them next tries again. */
  function current(): CloudFiles {
    files ??= openCloudFiles({
      folder,
      documentsDir: documents(),
      homeDir: life.folder('home'),
      hostname: hostname(),
      ownFolders,
      cloudOrigin: myCloud,
      fetch: askMyCloud,
      power: account.gate,
      startChild,
      diskProgram,
      lending: ownLending,
      cloudGrowsTo,
      texts: () => ({
        newFromCloud: t('native.files.newFromCloud'),
        nameNotSupported: t('native.files.nameNotSupported'),
        gitProtected: t('native.files.gitProtected'),
        changeDamaged: t('native.files.changeDamaged'),
        diskFull: t('native.common.diskFull'),
      }),
      trashItem: desk.trash,
      onChange: (state) => void tellThisComputer(mainWindow.current(), 'files:state-changed', state),
      log,
    })
    if (started) files.start()
    return files
  }

  let heardAt = Number.NEGATIVE_INFINITY
  let signedInAt = Number.NEGATIVE_INFINITY
  let signingIn: Promise<boolean> | undefined
  /** Asks as the window, and never wakes a Cloud that sleeps. */
  const askMyCloud: Fetch = async (url, init) => {
    const cloud = new URL(url).origin
    // Another account has the window by now.
    if (cloud !== myCloud()) throw new Error('This is no longer My Cloud.')
    if (!isWithin(AWAKE_MS, heardAt, Date.now()) && !(await account.powerChecked()))
      throw new Error('Nobody knows whether My Cloud is awake.')
    if (account.gate.asleep()) throw new CloudAsleepError()
    const answer = await cookieRequests.fetch(url, init)
    if (account.fallsAsleep(answer)) {
      // The sleep ends what waits for changes there: where this is its answer, nothing is left to cancel.
      answer.body?.cancel().catch(() => {})
      throw new CloudAsleepError()
    }
    heardAt = Date.now()
    if (answer.status !== 401) return answer
    // Each sign-in takes a code, and there are few: on its way to My Cloud, the window signs in by itself.
    if (switching.clicks.target()) throw new Error('The window may be on its way to My Cloud.')
    if (activeRemote(places.current())?.origin === cloud) return answer
    if (!isWithin(SIGN_IN_AGAIN_MS, signedInAt, heardAt)) {
      signedInAt = heardAt
      signingIn = switching.reconnectCloud(cloud).finally(() => {
        signingIn = undefined
      })
    }
    if (!signingIn) return answer
    await signingIn.catch((error) => log(`files: not signed in at My Cloud (${reasonOf(error)})`))
    return cloud === myCloud() ? cookieRequests.fetch(url, init) : answer
  }

  const { answers, forgetPicked } = createFilesChannels({
    desk,
    async files() {
      await turns.idle()
      return current()
    },
    lending,
    moreSpace: async () => (await account.opened()).openDashboard(),
    title: () => t('native.picker.chooseFolder'),
  })
  power.on('resume', () => files?.wake())

  /** One after the other: what closes may still be at work in its folder. */
  function inTurn(work: () => unknown) {
    turns.inTurn(work).catch((error) => log(`files: ${reasonOf(error)}`))
  }
  function accountChanged() {
    const id = signedIn()
    // A sign-out took the window's sign-in along.
    if (myCloud() !== origin) signedInAt = Number.NEGATIVE_INFINITY
    if (id !== undefined && id !== owner) inTurn(() => follow(id))
    else if (myCloud() !== origin) files?.wake()
    origin = myCloud()
  }
  async function follow(id: string) {
    if (id === owner || id !== signedIn()) return
    const next = folders.of(id)
    if (next !== folder) {
      forgetPicked()
      await files?.close()
      files = undefined
    }
    folder = next
    owner = id
    origin = myCloud()
    if (started) current().wake()
  }

  return {
    answers,
    accountChanged,
    /** Lending tells of every change, and few are about folders. */
    lentChanged() {
      const now = JSON.stringify(lending.now())
      if (now !== lent) files?.wake()
      lent = now
    },
    start() {
      started = true
      accountChanged()
      inTurn(current)
    },
    /** Whether folders wait for My Cloud to wake. Its bots make nothing while it sleeps. */
    waits: () => files?.running() === true && files.state().shared.length > 0,
    close: () => files?.close(),
  }
}
