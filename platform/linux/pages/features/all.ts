import type { Picture } from '../../../pictures.ts'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { capture } from './capture.ts'
import { contextMenu } from './context-menu.ts'
import { debug } from './debug.ts'
import { edit } from './edit.ts'
import { health } from './health.ts'
import { input } from './input.ts'
import { look } from './look.ts'
import { type OwnProxy, requests } from './requests.ts'

/** Everything that pages can do beside loading. */
export const pageFeatures = ({
  root,
  picture,
  copyPicture,
  proxy,
  patience = 3000,
}: {
  /** The engine as a whole. */
  root: () => Promise<Session>
  picture: (png: Uint8Array) => Picture
  /** Puts a picture on the clipboard. */
  copyPicture: (png: Uint8Array) => void
  proxy?: OwnProxy
  /** For how many milliseconds a page may leave somebody waiting before it is asked whether it hangs. */
  patience?: number
}): readonly ((host: FeatureHost) => Feature)[] => [
  requests({ proxy }),
  look,
  contextMenu,
  input,
  edit({ copyPicture }),
  capture({ picture }),
  health({ patience }),
  debug({ root }),
]
