import { webOrigin } from '../../ground/web-origin.ts'

/** The keyboard with all its chords, the pointer, what is copied here and there, and the whole screen. */
const DESKTOP_VIEWER_PERMISSIONS = [
  'keyboardLock',
  'pointerLock',
  'clipboard-read',
  'clipboard-sanitized-write',
  'fullscreen',
]

/** What another desktop's page may do here, and no other page that it leads to. Either side can be a whole address. */
export function desktopViewerPermissionAllowed(permission: unknown, requesting: unknown, viewer: unknown): boolean {
  const origin = webOrigin(requesting)
  return DESKTOP_VIEWER_PERMISSIONS.some((name) => name === permission) && !!origin && origin === webOrigin(viewer)
}
