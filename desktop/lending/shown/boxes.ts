import { randomUUID } from 'node:crypto'
import type { Desk, Question } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { agrees } from '../../ground/agrees.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { LookAtFolder } from '../grants/folders.ts'
import type { JobGrant, SharedFolder } from '../job.ts'
import { foreignText } from './foreign-text.ts'

const PATH_MOST = 80
const NAME_MOST = 60
/** What a box shows without being scrolled. */
const FOLDERS_IN_SIGHT = 2

/** What one server is to get. Only what is exactly true is lent. */
interface ServerAccess extends Pick<JobGrant, 'folders' | 'terminal'> {
  /** Its apps and screen. */
  readonly computer: boolean
}

export type LendingBoxes = ReturnType<typeof createLendingBoxes>

/** What reaches furthest is asked here, in boxes that no page can draw or answer. Only their first button says yes. */
export function createLendingBoxes({
  desk,
  window,
  lookAtFolder,
  t,
}: {
  readonly desk: Pick<Desk, 'ask' | 'pickFolder'>
  readonly window: () => AppWindow | undefined
  readonly lookAtFolder: LookAtFolder
  readonly t: NativeText
}) {
  let isAskingForTerminal = false

  const allows = ({ yes, ...said }: Pick<Question, 'message' | 'detail'> & { yes: string }) =>
    agrees(desk, { ...said, buttons: [yes, t('native.common.cancel')] }, window())

  return {
    /** Lets the person's Clouds run commands here, or no more. Answers whether `lend` did it. */
    async lendTerminal(on: boolean, lend: () => unknown): Promise<boolean> {
      if (on) {
        if (isAskingForTerminal) return false
        isAskingForTerminal = true
        const question = {
          message: t('native.lend.terminalTitle'),
          detail: t('native.lend.terminalDetail'),
          yes: t('native.lend.terminalAllow'),
        }
        const isAllowed = await allows(question).finally(() => {
          isAskingForTerminal = false
        })
        if (!isAllowed) return false
      }
      await lend()
      return true
    },

    /** Whether the person lets a Cloud drive their own browser, with all that they are signed in to. */
    lendChrome: ({ name }: RemoteEntry): Promise<boolean> =>
      allows({
        message: t('native.lend.chromeTitle', { name: foreignText(name, NAME_MOST) }),
        detail: t('native.lend.chromeDetail'),
        yes: t('native.lend.chromeAllow'),
      }),

    /** A folder that the person picks, to be read only. Fails with why it can't be lent. */
    async chooseFolder(title: string): Promise<SharedFolder | undefined> {
      const path = await desk.pickFolder({ title }, window())
      if (!path) return undefined
      const picked = { id: randomUUID(), path, write: false, home: true, system: true }
      const found = await lookAtFolder(picked, { homeEdits: false })
      if (!('folder' in found)) throw new Error(found.why)
      const { folder } = found
      const whole = folder.home ? 'home' : folder.system && 'drive'
      if (!whole) return folder
      const isMeant = await allows({
        message: t(`native.lend.${whole}.title`, { path: foreignText(folder.path, PATH_MOST) }),
        detail: t(`native.lend.${whole}.detail`),
        yes: t(`native.lend.${whole}.button`),
      })
      return isMeant ? folder : undefined
    },

    /** Whether the person lets a server have all this. */
    async confirmServerAccess(place: RemoteEntry, access: ServerAccess): Promise<boolean> {
      const name = foreignText(place.name, NAME_MOST)
      const wide = access.folders.filter(({ write, home, system }) => write && (home || system))
      if (wide.length > 0) {
        const paths = wide.map(({ path }) => foreignText(path, PATH_MOST)).join(', ')
        const isMeant = await allows({
          message: t('native.lend.wholeEdits.title', { name }),
          detail: t('native.lend.wholeEdits.detail', { paths }),
          yes: t('native.lend.wholeEdits.button'),
        })
        if (!isMeant) return false
      }
      return allows({
        message: t('native.lend.allow.title', { name }),
        detail: accessDetail(place, access, t),
        yes: t('native.lend.allow.button'),
      })
    },
  }
}

/** All that a server gets, in paragraphs. */
function accessDetail({ origin }: RemoteEntry, { folders, terminal, computer }: ServerAccess, t: NativeText): string {
  const lent = folders.map(({ path, write, home, system }) => {
    const whole = home ? 'native.lend.wholeHome' : system && 'native.lend.systemDrive'
    const line = t(write ? 'native.lend.readWrite' : 'native.lend.readOnly', { path: foreignText(path, PATH_MOST) })
    return whole ? `${line} ${t(whole)}` : line
  })
  const reach = [
    t(terminal === true ? 'native.lend.terminalOn' : 'native.lend.terminalOff'),
    t(computer === true ? 'native.lend.computerOn' : 'native.lend.computerOff'),
  ]
  // Nobody should have to scroll for what reaches furthest.
  const parts = folders.length > FOLDERS_IN_SIGHT ? [...reach, ...lent] : [...lent, ...reach]
  return [t('native.lend.server', { origin }), ...parts, t('native.lend.footer')].join('\n\n')
}
