import { createPictures } from '../linux/pictures/pictures.ts'
import type { Page } from '../pages.ts'
import type { Shell } from '../shell.ts'
import type { Display, WindowOptions } from '../windows.ts'
import { createChildren, type MemoryChild } from './children.ts'
import { createDesk, type Missing } from './desk.ts'
import { createFocus } from './focus.ts'
import { createHub } from './hub.ts'
import type { Inside } from './inside.ts'
import { createLife, type LifeOptions } from './life.ts'
import { withLive } from './live.ts'
import { createPages } from './pages.ts'
import { createPower } from './power.ts'
import { createProfiles } from './profiles.ts'
import { createSecrets } from './secrets.ts'
import { type Answer, createWeb } from './web.ts'
import { createWindows } from './windows.ts'

export interface MemoryOptions extends LifeOptions {
  /** What this desktop doesn't offer. */
  readonly without?: readonly (Missing | 'sleep-holds')[]
  readonly displays?: readonly [Display, ...Display[]]
  readonly updates?: Shell['updates']
  /** A network in place of `web`, which keeps no record. */
  readonly network?: Answer
  /** What each program does that the app starts. */
  readonly runs?: (child: MemoryChild) => void
  /** What the scripts of each new document do. */
  readonly scripts?: (page: Inside) => void
}

const oneDisplay: readonly [Display] = [
  {
    id: '1',
    box: { x: 0, y: 0, width: 1440, height: 900 },
    workArea: { x: 0, y: 30, width: 1440, height: 870 },
    scale: 1,
  },
]

/**
 * A whole desktop in memory. Beside the shell that the app gets there are the hands that move the world around it:
 * the person, the system, the network, and each page from within; and what there is to see.
 * Windows are closed, moved and focused by their own operations, which raise what a person's hand would raise.
 */
export function createMemoryShell({
  without = [],
  displays = oneDisplay,
  updates,
  network,
  runs,
  scripts,
  ...options
}: MemoryOptions = {}) {
  const has = (service: (typeof without)[number]) => !without.includes(service)
  const pictures = createPictures({ encodeJpeg: async (png) => png, drawSmall: async (bytes) => bytes })
  const life = createLife(options, () => windows.windows.all())
  const focus = createFocus()
  const { web, open } = createWeb()
  const hub = createHub()
  const power = createPower({ canHold: has('sleep-holds') })
  const secrets = createSecrets({ folder: () => life.life.folder('data') })
  const children = createChildren(runs)
  const desk = createDesk({
    focused() {
      const page = focus.at()
      const window = page && windows.windows.holding(page)
      return window && { window, page }
    },
    quit: life.life.quit,
    folder: () => life.life.folder('temp'),
    pictures,
    displays,
    has,
  })
  const profiles = createProfiles({
    open: network ? async (request) => network(request) : open,
    pickSavePath: desk.desk.pickSavePath,
  })
  const pages = createPages({
    hub,
    session: profiles.session,
    focus,
    pictures,
    copyPicture: (picture) => void desk.desk.clipboard.writePicture(picture),
    scripts,
    onGone: (gone) => life.events.emit('page-gone', gone),
  })
  const windows = createWindows({ pages, focus, life: life.events, onEmpty: life.emptied, displays })

  const shell: Shell = {
    life: life.life,
    windows: windows.windows,
    hub: hub.hub,
    profiles: profiles.profiles,
    desk: desk.desk,
    power: power.power,
    secrets: secrets.secrets,
    pictures,
    startChild: children.startChild,
    keepPort: (number) => ({ number, descriptor: -1, release() {} }),
    servePort: () => ({ close() {} }),
    isAnothers: () => false,
    dropChildAhead() {},
    async updates(needs) {
      if (!updates) throw new Error('updater unavailable')
      return updates(needs)
    },
  }

  return {
    shell,
    person: {
      ...desk.person,
      ...windows.person,
      ...pages.person,
    },
    system: { ...life.system, ...power.system, ...secrets.system, ...desk.system },
    web,
    /** A page from within. */
    inside: pages.inside,
    /** A page with a bridge, in a window of its own, at this address. */
    async openPage(url: string, options: Partial<WindowOptions> = {}): Promise<Page> {
      const box = { width: 800, height: 600 }
      const { page } = shell.windows.make({ title: '', box, bridge: { script: '' }, ...options })
      await page.load(url)
      return page
    },
    /** What there is to see of what the app did, as plain data. */
    seen: withLive(desk.seen, life.seen, power.seen, children.seen, profiles.seen, windows.seen),
  }
}
