import type { Picture } from '../../../pictures.ts'
import type { Engine } from '../../engine/engine.ts'
import { limitsExtensions } from '../../engine/forbidden.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { capture } from './capture.ts'
import { contextMenu } from './context-menu.ts'
import { debug } from './debug.ts'
import { driven } from './driven.ts'
import { earlyPresses } from './early-presses.ts'
import { edit } from './edit.ts'
import { fileChoosers, type PickFiles } from './file-choosers.ts'
import { guardedFrames } from './guarded-frames.ts'
import { hangingFrames } from './hanging-frames.ts'
import { health } from './health.ts'
import { innerLinks } from './inner-links.ts'
import { input } from './input.ts'
import { installing } from './installing.ts'
import { leftFrames } from './left-frames.ts'
import { longAddresses } from './long-addresses.ts'
import { look } from './look.ts'
import { type NoteNeeds, notifications } from './notifications.ts'
import { ownClipboard } from './own-clipboard.ts'
import { printing } from './printing.ts'
import { renaming } from './renaming.ts'
import { type OwnProxy, requests } from './requests.ts'
import { restingCaret } from './resting-caret.ts'
import { restless } from './restless.ts'
import { securityKeys } from './security-keys.ts'

/** Everything that pages can do beside loading. */
export const pageFeatures = ({
  engine,
  picture,
  copyPicture,
  pickFiles,
  notes,
  proxy,
  awaited,
  allowPlain,
  patience = 3000,
  silence = 2500,
  unextended = limitsExtensions(),
}: {
  engine: Engine
  picture: (png: Uint8Array) => Picture
  /** Puts a picture on the clipboard. */
  copyPicture: (png: Uint8Array) => void
  pickFiles: PickFiles
  notes: NoteNeeds
  proxy?: OwnProxy
  awaited?: Parameters<typeof requests>[0]['awaited']
  allowPlain?: Parameters<typeof requests>[0]['allowPlain']
  /** For how many milliseconds a page may leave somebody waiting before it is asked whether it hangs. */
  patience?: number
  /** Half the milliseconds for which a page that keeps renaming itself may answer nobody. */
  silence?: number
  /** The app's extension may not run everywhere. */
  unextended?: boolean
}): readonly ((host: FeatureHost) => Feature)[] => [
  requests({ engine, proxy, awaited, allowPlain }),
  look,
  innerLinks,
  earlyPresses,
  leftFrames,
  contextMenu,
  input,
  edit({ copyPicture }),
  fileChoosers({ pickFiles }),
  notifications({ ...notes, engine }),
  capture({ picture }),
  health({ patience }),
  hangingFrames({ patience }),
  restingCaret,
  restless,
  renaming({ engine, patience: silence }),
  longAddresses({ engine }),
  installing,
  driven,
  ownClipboard,
  securityKeys,
  guardedFrames({ engine, unextended }),
  printing,
  debug({ root: engine.root }),
]
