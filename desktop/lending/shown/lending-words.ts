import type { NativeText } from '../../ground/words/native-text.ts'
import type { ScreenStatus } from '../computer-control/screen/screen-status.ts'
import type { LendingSummary } from '../grants/summary.ts'
import { foreignText } from './foreign-text.ts'

const NAME_MOST = 60
/** From so many on, they are counted where there is little room. */
const MANY = 3

/** What computer control says of itself. */
export interface ScreenWords {
  /** Why apps and screen can't be used here; nothing when they can, or nobody knows yet. */
  line(status: ScreenStatus | null): string | null
  /** What would mend it. */
  fix(status: ScreenStatus | null): string | null
}

/** Who may use this computer, and who does, as lines to read. */
export interface LendingWords {
  /** Bots at work, each with its colour. */
  readonly acting: readonly { readonly label: string; readonly color: string | undefined }[]
  readonly line?: string | undefined
  readonly waiting?: string | undefined
  readonly problems: readonly string[]
  readonly screen?: string | undefined
  /** For the little room beside an icon. */
  readonly title: string
}

export function lendingWords(
  summary: LendingSummary,
  { device, screen, t }: { readonly device: string; readonly screen?: ScreenWords | undefined; readonly t: NativeText },
): LendingWords {
  const { clouds, using, bots = [], problems = [], waiting, paused, pauseError } = summary
  const say = (key: string, params = {}) => t(`native.lendTray.${key}`, { device, ...params })
  const listed = (names: readonly string[]) => {
    const shown = names.map((name) => foreignText(name, NAME_MOST))
    const last = shown.slice(-2).join(say('and'))
    return [...shown.slice(0, -2), last].join(', ')
  }
  const about = (key: string, names: readonly string[]) =>
    names.length > 0 ? say(key, { clouds: listed(names) }) : undefined
  const use = (names: readonly string[]) => about(names.length > 1 ? 'usingMany' : 'usingOne', names)

  const still = { acting: [], problems: [] }
  if (pauseError) return { ...still, line: say('pauseUnsaved'), title: say('pauseUnsavedTitle') }
  if (paused) return { ...still, line: about('pausedLine', clouds), title: say('paused') }

  const [first, ...others] = problems.map(({ name, why }) =>
    say('problem', { cloud: foreignText(name, NAME_MOST), why }),
  )
  if (clouds.length === 0) return { ...still, line: first, problems: others, title: '' }
  const rest = {
    waiting: about('waiting', waiting),
    problems: first ? [first, ...others] : [],
    screen: screen?.line(summary.screen) ?? undefined,
  }

  const ready = clouds.filter((name) => !waiting.includes(name))
  if (using.length === 0 && ready.length === 0)
    return { ...rest, acting: [], line: rest.waiting, waiting: undefined, title: '' }
  if (using.length === 0)
    return { ...rest, acting: [], line: about(rest.screen ? 'canUseWithoutScreen' : 'canUse', ready), title: '' }

  const atWork = bots.filter(({ cloud }) => using.includes(cloud))
  const unnamed = using.filter((name) => atWork.every(({ cloud }) => cloud !== name))
  const names = [...atWork.map(({ name }) => name), ...unnamed]
  const counted = unnamed.length > 0 ? say('clouds', { count: using.length }) : say('bots', { count: names.length })
  return {
    ...rest,
    acting: atWork.map(({ name, cloud, color }) => ({
      label: say('botUsing', { bot: foreignText(name, NAME_MOST), cloud: foreignText(cloud, NAME_MOST) }),
      color,
    })),
    line: use(unnamed),
    title: names.length < MANY ? (use(names) ?? '') : say('usingMany', { clouds: counted }),
  }
}
