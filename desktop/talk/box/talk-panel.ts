import type { Box, Point } from '../../../platform/geometry.ts'
import type { Picture } from '../../../platform/pictures.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import { pageAddress } from '../../app/main-window/page-markup.ts'
import { createFloatingPage } from '../../app/native/floating-page.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { TalkState, TalkView } from '../ask/talk-view.ts'
import { replyPreview } from './reply-preview.ts'
import { type TalkDrawing, talkBridge, talkPageHtml } from './talk-page.ts'

const WIDTH = 400
const BOTTOM = 24
const HEIGHT = { least: 56, most: 240 }
/** Twice as large as it shows, for sharp screens. */
const PICTURE = { width: 56, height: 56 }

const LABELS: Readonly<Partial<Record<TalkState, string>>> = {
  listening: 'native.talk.listening',
  sending: 'native.talk.sending',
  thinking: 'native.talk.thinking',
  'needs-you': 'native.talk.needsYou',
  'still-working': 'native.talk.stillWorking',
}

/** The box near the lower edge of the screen that shows what was heard, and what the bot says. */
export function createTalkPanel({
  windows,
  setAside,
  icon,
  onOpen,
  onDismiss,
  theme,
  t,
  clock = realClock,
}: {
  windows: Windows
  /** Keeps the box from counting as one of the app's windows. */
  setAside: (window: AppWindow) => void
  icon: Picture
  /** The person clicked the box. */
  onOpen: () => void
  /** They clicked its close button. */
  onDismiss: () => void
  theme: TalkDrawing['theme']
  t: NativeText
  clock?: Clock
}) {
  let view: TalkView | undefined
  /** Where the pointer was when the box came: it stays on that screen. */
  let area: Promise<Box> | undefined

  const box = createFloatingPage({
    windows,
    setAside,
    address: () => pageAddress(talkPageHtml(icon.resize(PICTURE).dataUrl())),
    bridge: talkBridge,
    box: () => talkPanelBounds(workAreaAt(windows), HEIGHT.least),
    hears: { 'talk-panel:open': onOpen, 'talk-panel:dismiss': onDismiss },
    drawing: () =>
      view && {
        script: `draw(${JSON.stringify(drawingOf(view))})`,
        area: area ?? workAreaAt(windows),
        place: talkPanelBounds,
      },
    unseen() {
      area = undefined
    },
    clock,
  })

  return {
    render(next: TalkView) {
      view = next
      area ??= windows.pointer().then(
        (pointer) => workAreaAt(windows, pointer),
        () => workAreaAt(windows),
      )
      box.open()
      box.draw()
    },
    /** The person's language is another one now. What was said stays as it is. */
    relabel: box.draw,
    setTheme(next: TalkDrawing['theme']) {
      if (next === theme) return
      theme = next
      box.draw()
    },
    close() {
      view = undefined
      area = undefined
      box.close()
    },
    async hovered() {
      const { x, y } = await windows.pointer()
      const at = box.box()
      return at !== undefined && x >= at.x && x < at.x + at.width && y >= at.y && y < at.y + at.height
    },
  }

  function drawingOf(shown: TalkView): TalkDrawing {
    const { state } = shown
    const label = LABELS[state]
    const text = state === 'error' ? t(shown.notice) : replyPreview(shown.text)
    return {
      state,
      // The bot's name is the same in every language.
      label: label ? t(label) : state === 'reply' ? 'Zelk' : '',
      text: text || (state === 'listening' ? t('native.talk.releaseToSend') : ''),
      dismiss: t('native.talk.dismiss'),
      theme,
    }
  }
}

/** In the middle above the lower edge. */
export function talkPanelBounds(area: Box, wanted: number): Box {
  const height = Math.min(Math.max(Math.round(wanted), HEIGHT.least), HEIGHT.most)
  return {
    x: Math.round(area.x + (area.width - WIDTH) / 2),
    y: Math.round(area.y + area.height - BOTTOM - height),
    width: WIDTH,
    height,
  }
}

/** On the screen that is nearest to this point; on the first one without a point. */
function workAreaAt(windows: Windows, point?: Point): Box {
  const [first, ...others] = windows.displays()
  if (!first) return { x: 0, y: 0, width: WIDTH, height: HEIGHT.most }
  if (!point) return first.workArea
  const distance = ({ x, y, width, height }: Box) =>
    Math.hypot(
      Math.max(x - point.x, 0, point.x - (x + width - 1)),
      Math.max(y - point.y, 0, point.y - (y + height - 1)),
    )
  const nearest = others.reduce((best, one) => (distance(one.box) < distance(best.box) ? one : best), first)
  return nearest.workArea
}
