import { isNewerVersion } from '../../../platform/newer-version.ts'
import type { UpdateClient } from '../../../platform/updates.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { InstallWay } from './install-ways.ts'
import { UPDATE_TEXT, updateErrorCode, updateErrorMessage, updateErrorNeedsPerson } from './update-errors.ts'
import { type UpdaterPatch, type UpdaterState, updateWords } from './updater-state.ts'

/** By the hourly checks, the feed was out of reach for about three hours. */
const QUIET_FAILURES_BEFORE_NOTICE = 3
const PREPARE_MS = 300_000
const SLOW_RESTART_MS = 120_000
const NOTES_MAX = 8_000

/**
 * Whose the record is that the person sees. Nobody's: checks show what they do and find. A staged update stays until a newer
 * one takes its place, a failure until a check reaches the feed, and a failed install until the person tries again. An install
 * ends by itself, and recovery with the app.
 */
type Owner = 'nobody' | 'staged' | 'failure' | 'install' | 'failed install' | 'recovery'
interface Rule {
  /** Whose the record has to be: otherwise nothing happens. */
  readonly of: readonly Owner[]
  readonly shows: UpdaterState['status']
  /** Whose it is then. */
  readonly next: Owner
}

const NOBODY = ['nobody'] as const
const ANYBODY = ['nobody', 'staged', 'failure', 'install', 'failed install'] as const

/** What each event makes of the record. */
const RULES = {
  'a check begins': { of: NOBODY, shows: 'checking', next: 'nobody' },
  'nothing is newer': { of: ['nobody', 'failure'], shows: 'idle', next: 'nobody' },
  'a release is on its way': { of: ['nobody', 'staged', 'failure'], shows: 'downloading', next: 'nobody' },
  'the system stages it': { of: NOBODY, shows: 'preparing', next: 'nobody' },
  'it is there': { of: ['nobody', 'staged'], shows: 'downloaded', next: 'staged' },
  'it failed unseen': { of: NOBODY, shows: 'idle', next: 'nobody' },
  'it keeps failing unseen': { of: NOBODY, shows: 'error', next: 'nobody' },
  'only the person can mend it': { of: NOBODY, shows: 'error', next: 'failure' },
  'what the person asked for failed': { of: ANYBODY, shows: 'error', next: 'failure' },
  'the install failed': { of: ['install'], shows: 'error', next: 'failed install' },
  'nothing helps but a new start': { of: ANYBODY, shows: 'error', next: 'recovery' },
  'an install begins': { of: ['nobody', 'staged', 'failure', 'failed install'], shows: 'installing', next: 'install' },
  'the app ends with it': { of: ['install'], shows: 'installing', next: 'install' },
  'the person put it off': { of: ['install'], shows: 'downloaded', next: 'staged' },
  'the person goes on with it': { of: ['install'], shows: 'handed-off', next: 'staged' },
} satisfies Record<string, Rule>

/** A look at the feed, or a download. */
interface Operation {
  /** The person asked for it, and reads how it fails. */
  isAwaited: boolean
  /** It failed, or made way for another: what else comes of it counts no more. */
  isOver: boolean
}

/** Stands between the client that brings releases and all who show or start the app's update. */
export function createUpdaterCoordinator(
  updater: UpdateClient,
  setState: (patch: UpdaterPatch) => void,
  {
    way,
    nativeStaging = false,
    clock = realClock,
    log,
  }: {
    readonly way: Pick<InstallWay, 'meanwhile' | 'run'>
    /** The system itself has to take a download in before it can be installed, as on macOS. */
    readonly nativeStaging?: boolean
    readonly clock?: Clock
    readonly log: Log
  },
) {
  let owner: Owner = 'nobody'
  /** The version that is staged, while one is. */
  let staged: string | undefined
  let check: (Operation & { done: Promise<void> }) | undefined
  let download: Operation | undefined
  /** The last one that began. */
  let install: object | undefined
  let isStaging = false
  let quietFailures = 0
  let endWait = () => {}
  const routed = new WeakSet()

  function happens(event: keyof typeof RULES, more?: UpdaterPatch): boolean {
    const { of, shows, next }: Rule = RULES[event]
    if (!of.includes(owner)) return false
    owner = next
    setState({ status: shows, ...more })
    return true
  }

  updater.on('checking-for-update', () => {
    const isSeen = check?.isAwaited || quietFailures < QUIET_FAILURES_BEFORE_NOTICE
    if (isSeen && !download) happens('a check begins')
  })
  updater.on('update-not-available', () => {
    quietFailures = 0
    if (!download && !check?.isOver) happens('nothing is newer')
  })
  updater.on('update-available', ({ version, releaseNotes }) => {
    quietFailures = 0
    if (download || check?.isOver || isStaging) return
    if (owner === 'staged' && !isNewerVersion(version, staged)) return
    void bring(version, releaseNotesText(releaseNotes))
  })
  updater.on('download-progress', ({ percent = 0 }) => {
    if (download && !download.isOver && !isStaging) setState({ status: 'downloading', percent: Math.round(percent) })
  })
  updater.on('update-downloaded', ({ version }) => {
    if (!nativeStaging && !download) return ready(version)
    if (!nativeStaging || !download || download.isOver || isStaging) return
    isStaging = true
    happens('the system stages it', { version, message: undefined })
    endWait = clock.after(PREPARE_MS, () => {
      log('Native update preparation exceeded the five-minute deadline; restart is required before retrying.')
      fail(new Error(UPDATE_TEXT.prepareTimeout), true)
    })
  })
  updater.on('error', (error) => {
    const isInstall = owner === 'install' || isStaging
    // It doesn't say whose it is. A download tells of its own end, too.
    if (check?.isOver && !isInstall) return
    fail(error, isInstall || download?.isAwaited || check?.isAwaited)
  })

  function ready(version: string) {
    if (happens('it is there', { version })) staged = version
  }

  async function bring(version: string, releaseNotes: string | undefined) {
    // Whoever has read of a failure reads, too, how the next try fails.
    const own = { isAwaited: owner === 'failure' || (check?.isAwaited ?? false), isOver: false }
    const news = { version, releaseNotes, percent: undefined, message: undefined }
    if (!happens('a release is on its way', news)) return
    if (check) check.isOver = true
    download = own
    try {
      await updater.downloadUpdate()
      if (own.isOver) return
      download = undefined
      ready(version)
    } catch (error) {
      if (!own.isOver) fail(error, own.isAwaited)
    } finally {
      endWait()
      if (download === own) download = undefined
    }
  }

  function fail(error: unknown, isAwaited = false) {
    if (routed.has(Object(error))) return
    routed.add(Object(error))
    log(`failed: ${reasonOf(error)}`)
    endWait()
    for (const operation of [check, download]) if (operation) operation.isOver = true
    const message = updateErrorMessage(error)
    const reason = reasonIn(error)

    if (isStaging) {
      const advice = 'Quit and reopen Marlzelk before trying the update again.'
      happens('nothing helps but a new start', { retryable: false, message: `${message} ${advice}`, ...reason })
    } else if (isAwaited && owner === 'install') happens('the install failed', { message, ...reason })
    else if (isAwaited) happens('what the person asked for failed', { message, ...reason })
    else if (updateErrorNeedsPerson(error)) happens('only the person can mend it', { message, ...reason })
    else if (owner === 'nobody') {
      quietFailures += 1
      if (quietFailures < QUIET_FAILURES_BEFORE_NOTICE) happens('it failed unseen')
      else
        happens('it keeps failing unseen', {
          ...updateWords('native.update.checkFailed', { error: message }),
          ...reason,
        })
    }
  }

  function tellSlowRestart() {
    // It can't be called off, and a second one would end the app that the first one starts.
    log('Update restart handoff exceeded two minutes; keeping installation locked to prevent overlapping retries.')
    happens('the app ends with it', { message: UPDATE_TEXT.slowRestart, messageCode: 'slowRestart' })
  }

  return {
    /** Looks for a release, and downloads what it finds. Settles once the look is over, and never fails. */
    async check(byPerson = false): Promise<void> {
      if (byPerson && download) download.isAwaited = true
      if (owner === 'install' || owner === 'recovery' || isStaging || (nativeStaging && download)) return
      if (owner === 'failed install' && !byPerson) return
      if (check) {
        check.isAwaited ||= byPerson
        return check.done
      }
      if (byPerson) owner = 'nobody'
      const { promise: done, resolve: end } = Promise.withResolvers<void>()
      const own = { isAwaited: byPerson, isOver: download !== undefined, done }
      check = own
      try {
        await updater.checkForUpdates()
      } catch (error) {
        if (!own.isOver) fail(error, own.isAwaited)
      }
      check = undefined
      end()
    },

    /** The version that an install would bring now. */
    installable: () => (owner === 'staged' && !download ? staged : undefined),

    /** Installs what is downloaded. Mostly, the app ends with it and opens again. */
    async install() {
      if (download || (nativeStaging && owner !== 'staged')) return
      if (!happens('an install begins', { message: undefined, ...way.meanwhile })) return
      const own = {}
      install = own
      const isOver = () => owner !== 'install' || install !== own
      try {
        const end = await way.run()
        if (isOver()) return
        if (end === 'declined') happens('the person put it off', { message: undefined })
        else if (end !== 'restarts') happens('the person goes on with it', { message: undefined, ...end })
        else {
          if (way.meanwhile) happens('the app ends with it', { message: undefined })
          endWait = clock.after(SLOW_RESTART_MS, tellSlowRestart)
        }
      } catch (error) {
        if (!isOver()) fail(error, true)
      }
    },
  }
}
export type UpdaterCoordinator = ReturnType<typeof createUpdaterCoordinator>

/** By what pages say a failure in the person's language: its code, or the text that it brings along. */
function reasonIn(error: unknown): UpdaterPatch {
  const messageCode = updateErrorCode(error)
  if (messageCode) return { messageCode }
  const { messageKey, messageParams } = Object(error)
  return messageKey ? { messageKey, messageParams } : {}
}

/** What is new in a release, or in each since the person's own. */
function releaseNotesText(notes: unknown): string | undefined {
  const each = Array.isArray(notes) ? notes.map((entry) => Object(entry).note) : [notes]
  const texts = each.filter((note) => typeof note === 'string' && note !== '')
  return texts.join('\n').trim().slice(0, NOTES_MAX) || undefined
}
