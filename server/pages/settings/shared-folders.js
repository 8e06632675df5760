import { action, fact, group, live, toggle } from '../shared/controls.js'
import { h, hears, own } from '../shared/elements.js'
import { many, number } from '../shared/figures.js'

const REFUSALS = {
  'not-a-folder': 'This folder isn’t there any more.',
  'too-broad': 'This is too much at once. Choose a folder in it.',
  'app-data': 'The app and your bots keep things of their own there. Choose another folder, or one in it.',
  private: 'There are keys and settings in it. Choose another folder.',
  'already-shared': 'This folder is shared already, or one in it or around it.',
}
/** The desktop's refusal has one of these in brackets. */
function refused({ message }) {
  const [, why] = /\(([\w-]+)\)\.$/.exec(message) ?? []
  throw new Error(REFUSALS[why] ?? message)
}
const NOW = {
  unavailable: ['Waits', 'Files go there once you are signed in and a Cloud of yours can be reached.'],
  asleep: ['Sleeps', 'Files go on when it wakes.'],
  'signed-out': ['Signed out', 'Open My Cloud once, and files go on.'],
  offline: ['Doesn’t answer', 'Files go on when it is back.'],
}

const files = (count) => many(count, 'file')
const GIGABYTE = 2 ** 30
const size = (bytes) => (bytes < GIGABYTE ? `${Math.ceil(bytes / 2 ** 20)} MB` : `${Math.round(bytes / GIGABYTE)} GB`)

/** How a folder stands, in a sentence. */
const STANDS = {
  copying: ({ files: all, done }) => (all > 0 ? `${number(done)} of ${files(all)} are in My Cloud` : 'On its way'),
  synced: ({ files: all }) => (all > 0 ? `${files(all)}, all in My Cloud` : 'There is nothing in it yet'),
  waiting: ({ waitingBytes }) => `My Cloud is full: ${size(waitingBytes)} wait for room`,
  problem: ({ problem }) => problem,
}

/** The folders that bots of My Cloud can read, and their own work that comes here. */
export function sharedFolders(shared) {
  const { state, onState } = shared
  /** The names of those that the person shares no longer, by their paths. */
  const stopped = new Map()
  return [
    group(
      'Copies in My Cloud',
      'Bots there can read these folders, also while this computer is off.',
      live(shared, problem, (phase) => [NOW[phase] && fact('My Cloud', ...NOW[phase])]),
      live(
        shared,
        ({ shared: all }) =>
          all.map(({ id, name, pcPath, status, pendingDeletes, kept }) => ({
            ...{ id, name, pcPath, status: KIND[status], pendingDeletes, kept },
          })),
        (all) => all.flatMap((folder) => [...rowsOf(folder, shared), ...folder.kept.map(beside)]),
      ),
      // Out of sight, their copies would pass for deleted.
      live(
        shared,
        ({ phase, shared: all }) =>
          [...stopped].filter(([path]) => NOW[phase] && !all.some(({ pcPath }) => pcPath === path)),
        (left) =>
          left.map(([, name]) =>
            fact(own(name), 'No longer shared', 'My Cloud deletes its copy as soon as it can be reached.'),
          ),
      ),
      action('A folder', 'Share…', () => pick(shared), { main: true }),
    ),
    group(
      'What they make there',
      undefined,
      toggle('Bring it to this computer', {
        about: 'Each bot has a folder under Zelk, among your documents.',
        read: async () => (await state()).outputs.enabled,
        change: async (on) => (await shared.setOutputs(on)).outputs.enabled,
      }),
      live(
        shared,
        ({ outputs: { folders, problem: trouble } }) => ({ folders, trouble }),
        ({ folders, trouble }) => [
          folders > 0 && action('Its folder', 'Open', () => shared.open({ outputs: true })),
          trouble && fact('Something didn’t come', trouble),
        ],
      ),
    ),
    live(
      shared,
      ({ disk }) => disk?.warn && [size(disk.usedBytes), size(disk.totalBytes)],
      (used) => [
        used &&
          group(
            'Room in My Cloud',
            undefined,
            action(`${used[0]} of ${used[1]} are used`, 'Get more room', () => shared.moreSpace()),
          ),
      ],
    ),
  ]

  function problem({ phase, shared: all }) {
    return all.length > 0 || phase === 'unavailable' ? phase : undefined
  }

  /** Drawn by itself, so that a button beside it keeps the keyboard while files are on their way. */
  function standOf(id) {
    const text = h('span')
    const update = ({ shared: all }) => {
      const folder = all.find((one) => one.id === id)
      if (folder) text.textContent = STANDS[folder.status]?.(folder) ?? ''
    }
    hears(text, onState, update)
    state().then(update, () => {})
    return text
  }

  function rowsOf({ id, name, pcPath, status, pendingDeletes }, { stopSharing, answerDeletes, locate }) {
    const label = own(name)
    function stop() {
      stopped.set(pcPath, name)
      return stopSharing(id).then(() => '')
    }
    if (status === 'confirm-deletes')
      return [
        action(label, 'Keep them there', () => answerDeletes(id, false).then(() => ''), {
          about: `${files(pendingDeletes)} are gone from this folder. My Cloud still has them.`,
        }),
        action(`The ${files(pendingDeletes)} that are gone`, 'Remove them there', () =>
          answerDeletes(id, true).then(() => ''),
        ),
      ]
    if (status === 'missing')
      return [
        action(label, 'Find it…', () => locate(id).then(() => '', refused), {
          about: 'It isn’t where it was on this computer. My Cloud keeps its copy.',
        }),
        action('This folder is no longer needed', 'Stop sharing', stop),
      ]
    return [action(label, 'Stop sharing', stop, { about: standOf(id) })]
  }
}

/** Both the person and a bot changed it while this computer was off. */
const beside = ({ path, beside }) => fact(own(path), 'Yours', `A bot’s version lies beside it: ${beside}`)

/** Only these need other buttons. */
const KIND = { 'confirm-deletes': 'confirm-deletes', missing: 'missing' }

/** Settles once the folder is in the list: all of it can be on its way for hours. */
async function pick({ pickFolder, share, onState }) {
  const found = await pickFolder()
  if (!found) return ''
  if (found.refusal) throw new Error(REFUSALS[found.refusal])
  return new Promise((done, failed) => {
    const off = onState(({ shared }) => {
      if (!shared.some(({ pcPath }) => pcPath === found.pcPath)) return
      off()
      done('')
    })
    share(found.token).then(() => done(''), failed)
  })
}
