import type { NativeText } from '../../ground/words/native-text.ts'
import { deviceWord, namedDevice } from '../computer-control/screen/screen-words.ts'

/** How the person calls this computer. */
export const deviceName = (t: NativeText, platform = process.platform): string => namedDevice(deviceWord(platform), t)
