import { action, askAgain, entry, fact, group, live, TRY_LATER } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { dateAndTime, many, number } from '../shared/figures.js'
import { closesForAMoment } from '../shared/moment.js'

const PHASES = {
  exporting: 'Packs everything',
  reading: 'Packs everything',
  uploading: 'Sends it',
  completing: 'Nearly done',
  downloading: 'Fetches it',
  validating: 'Looks whether all of it came',
  preparing: 'Opens it',
}
const AWAY = {
  workspace: () => ['Another workspace is open', 'Only this computer’s usual workspace is backed up. Open it first.'],
  home: ({ place }) => [['Your bots live in ', own(place)], 'This computer is backed up once they are home again.'],
}
const CONSENT = 'BACK UP THIS WORKSPACE DAILY'
const BUSY = 'A bot is at work here, or another backup is. Try again once that is done.'
/** For what the desktop says in other words than these pages. */
const PLAIN = {
  'Wait for this installation to be available for its daily backup.': BUSY,
  'Wait for this installation to finish its current work before backing up or restoring.': BUSY,
  'Preview this backup again and type REPLACE to confirm.':
    'Type REPLACE in capital letters. If you have, go back and look inside once more.',
  'Cloud backup cancelled. This installation has not been replaced.': 'It was called off. Nothing here has changed.',
}
const plain = (message) => Object.entries(PLAIN).find(([said]) => message?.endsWith(said))?.[1] ?? message
function refused({ message }) {
  throw new Error(plain(message))
}
/** The same for what only the portal does: the desktop has no words for one that doesn't answer. */
function silent({ message }) {
  throw new Error(message.includes('CompanyBackupError') ? plain(message) : TRY_LATER)
}
const megabytes = (bytes) => `${number(Math.max(1, Math.round(bytes / 2 ** 20)))} MB`

/** This computer's workspace in the organization's storage: there, back again, and every day by itself. */
export function backups({ companyBackups, organization, relaunch }) {
  /** Those that are kept, or the one that the person has opened. */
  const kept = h('div', { class: 'live' })
  const close = () => {
    kept.replaceChildren(list())
    return ''
  }
  const show = ({ createdAt }, ...rows) => {
    kept.replaceChildren(fact(dateAndTime(createdAt)), ...rows)
    kept.querySelector('button, input')?.focus()
    return ''
  }
  /** A way back tells its own troubles, where it was begun. */
  let isWayBack = false

  const startAgain = () => {
    closesForAMoment('One moment', 'The app closes and opens again with your backup.')
    return relaunch()
  }
  async function restore(id, confirmation) {
    const { clientState } = await companyBackups.restore({ id, confirmation }).catch(refused)
    for (const [key, value] of Object.entries(clientState)) localStorage.setItem(key, value)
    close()
    // Whoever took longer than a click lasts starts it by the button that stands there now.
    await startAgain().catch(() => document.querySelector('.moment')?.remove())
    return ''
  }

  async function lookInside(backup, { password } = {}) {
    isWayBack = true
    const { id, summary } = await companyBackups.prepareRestore({ id: backup.id, password }).catch(refused)
    const { bots, conversations, messages } = summary
    const inside = [many(bots, 'bot'), many(conversations, 'conversation'), many(messages, 'message')]
    return show(
      backup,
      fact('It has', inside.join(', ')),
      entry(
        'Put it in place of everything here',
        'Restore',
        ({ word }) => restore(id, word),
        { word: 'Type REPLACE' },
        { about: 'What you and your bots did since is gone then. The app closes for a moment.' },
      ),
      action('Leave all as it is', 'Not now', () => companyBackups.cancel().then(close)),
    )
  }

  function remove(backup) {
    const yes = action('It is gone for good then', 'Yes, delete it', () =>
      companyBackups.delete({ id: backup.id, confirmation: 'DELETE' }).then(close, silent),
    )
    return askAgain(kept, [fact(dateAndTime(backup.createdAt)), yes], 'Keep it', close)
  }

  const open = (backup) =>
    show(
      backup,
      backup.passwordRequired
        ? entry('Bring it back', 'Look inside', (given) => lookInside(backup, given), {
            password: { label: 'The password that it was made with', type: 'password' },
          })
        : action('Bring it back', 'Look inside', () => lookInside(backup), {
            about: 'Nothing here changes before you say so.',
          }),
      action('You don’t need it any more', 'Delete…', () => remove(backup)),
      action('All backups', 'Back', close),
    )

  const now = () =>
    live(
      companyBackups,
      ({ busy, kind, pendingRestore, away, message }) => ({
        ...{ busy, kind, pendingRestore, away },
        trouble: isWayBack ? undefined : plain(message),
      }),
      ({ busy, kind, pendingRestore, away, trouble }) => {
        if (pendingRestore)
          return [
            action('A backup is ready to take its place here', 'Start again', startAgain, {
              about: 'The app closes for a moment and opens again with it.',
              main: true,
            }),
          ]
        if (busy)
          return [
            action(
              kind === 'restore' ? 'A backup is on its way here' : 'A backup is on its way there',
              'Cancel',
              () => companyBackups.cancel().then(() => ''),
              { about: progress(companyBackups) },
            ),
          ]
        if (away) {
          const [title, about] = AWAY[away.why](away)
          return [fact(title, 'Backups wait', about)]
        }
        return [
          action(
            'Your bots on this computer',
            'Back up now',
            () => {
              isWayBack = false
              return companyBackups.create({}).then(() => '', refused)
            },
            { trouble },
          ),
        ]
      },
    )

  function list() {
    const all = listed(companyBackups)
    return live(
      all,
      ({ backups }) =>
        backups?.filter(({ status }) => status === 'ready').sort((a, b) => b.createdAt - a.createdAt) ?? null,
      (ready) => {
        if (!ready) return [action('Your organization doesn’t say which there are', 'Try again', all.again)]
        if (ready.length === 0) return [fact('There is no backup yet')]
        return ready.map((backup) =>
          action(dateAndTime(backup.createdAt), 'Open', () => open(backup), {
            about: [megabytes(backup.sizeBytes), own(` · ${backup.deviceName ?? 'A computer of yours'}`)],
          }),
        )
      },
    )
  }

  // Without a sign-in there is nothing to say of them.
  const rows = live(
    organization,
    ({ status, cloudBackups }) => (cloudBackups ? 'kept' : status === 'connected' ? 'none' : 'nobody'),
    (are) => {
      area.hidden = are === 'nobody'
      if (are === 'kept') {
        close()
        return [now(), daily(companyBackups), kept]
      }
      return are === 'none' ? [fact('Your organization keeps no backups', 'Off')] : []
    },
  )
  const area = group('Backups', 'Your bots and all that is theirs, encrypted in your organization’s storage.', rows)
  area.hidden = true
  return area
}

/** Those in the storage, asked for again once there is another one, or `again`. */
function listed({ list, onState }) {
  let last
  let hear
  return {
    state: () => list().catch(() => ({})),
    onState(run) {
      hear = run
      return onState(({ lastBackupAt }) => {
        if (lastBackupAt !== last) list().then(run, () => {})
        last = lastBackupAt
      })
    },
    again: () => list().then(hear, silent),
  }
}

const progress = (companyBackups) =>
  live(
    companyBackups,
    ({ progress: { phase, bytesTransferred, totalBytes } = {} }) =>
      [PHASES[phase] ?? 'Begins', totalBytes > 0 && ` · ${Math.floor((bytesTransferred / totalBytes) * 100)} %`].filter(
        Boolean,
      ),
    (words) => words,
  )

const daily = (companyBackups) =>
  live(
    companyBackups,
    ({ schedule: { enabled, status, nextBackupAt, message }, away }) => ({
      ...{ enabled, message, isAway: Boolean(away) },
      next: status === 'waiting' && nextBackupAt,
    }),
    ({ enabled, message, next, isAway }) => {
      const turn = (input) => companyBackups.configureSchedule(input).then(() => '', refused)
      const about = message ?? (next ? `The next one: ${dateAndTime(next)}` : undefined)
      if (enabled) return [action('Every day by itself', 'Turn off', () => turn({ enabled: false }), { about })]
      if (isAway) return []
      return [
        entry(
          'Every day by itself',
          'Turn on',
          ({ word }) => {
            if (word !== CONSENT) throw new Error('Type the words just as they stand here.')
            return turn({ enabled: true, confirmation: word })
          },
          { word: `Type ${CONSENT}` },
          { about: message ?? 'The first one goes out in a day.' },
        ),
      ]
    },
  )
