import { isNoRoom } from '../../ground/full-disk.ts'
import type { NativeText } from '../../ground/words/native-text.ts'

/** What the person can do where the disk keeps the app from starting; nothing where it isn't the reason. */
export function aboutDisk(error: unknown, t: NativeText): string | undefined {
  if (isNoRoom(error)) return t('native.boot.diskFull')
  return Object(error).code === 'EROFS' ? t('native.boot.readOnly') : undefined
}
