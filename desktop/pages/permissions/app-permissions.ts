import type { Sender } from '../../../platform/hub.ts'
import type { Page } from '../../../platform/pages.ts'
import type { PermissionRequest } from '../../../platform/profiles.ts'
import { webOrigin } from '../../ground/web-origin.ts'

const ALLOWED_APP_PERMISSIONS = ['notifications', 'clipboard-read', 'clipboard-sanitized-write', 'fullscreen']

type Origin = string | null | undefined

/** What the answers rest on, asked for anew at every decision. */
export interface PermissionContext {
  rendererOrigin(): Origin
  mainContents(): Page | undefined
  /** My Cloud's, while the person is signed in to it. */
  cloudHomeOrigin(): Origin
  /** While the saved sign-in is being restored. */
  cloudHomeRestoring?(): Promise<unknown> | undefined
  /** The saved place on screen. */
  activeRemoteOrigin?(): Origin
  activeRemoteMicrophone?(): boolean
  /** Whether another server may have come to answer for that place since the person allowed it. */
  activeRemoteInDoubt?(): boolean
  /** Asks the person whether that place may hear them; nothing when there is nothing to ask. */
  askRemoteMicrophone?(origin: Origin): Promise<unknown> | undefined
  /** The place that the home window shows. */
  homeOrigin?(): Origin
}

type Asked = Omit<PermissionRequest, 'page'> & { readonly page?: Page | undefined }

/** Two addresses match only when both have a web origin, and it is the same. */
function matches(asking: unknown, trusted: unknown): boolean {
  const [one, other] = [webOrigin(asking), webOrigin(trusted)]
  return one !== undefined && one === other
}

/** The microphone and nothing else. An empty list comes before a screen capture, which is decided elsewhere. */
const onlyMicrophone = ({ mediaTypes }: Asked) => mediaTypes?.every((type) => type === 'audio') ?? false

/** What this computer's own page may have. */
function appPermissionAllowed(request: Asked, rendererOrigin: Origin): boolean {
  if (!matches(request.url, rendererOrigin)) return false
  return request.name === 'media' ? onlyMicrophone(request) : ALLOWED_APP_PERMISSIONS.includes(request.name)
}

/** Only the main frame at a trusted origin, and never a screen capture. */
const mainFrameMicrophone = (request: Asked, trusted: Origin) =>
  request.name === 'media' &&
  request.isMainFrame &&
  request.mediaTypes?.length !== 0 &&
  appPermissionAllowed(request, trusted)

const remoteClipboardWriteAllowed = (request: Asked, trusted: Origin) =>
  request.name === 'clipboard-sanitized-write' && request.isMainFrame && matches(request.url, trusted)

const notifiesAs = (request: Asked, trusted: Origin) =>
  (request.name === 'notifications' || request.name === 'fullscreen') &&
  request.isMainFrame &&
  matches(request.url, trusted)

/** Decides what the pages of the app's own session may have. Whatever isn't named here is refused. */
export function appPermissionHandlers(context: PermissionContext) {
  const activeRemote = () => context.activeRemoteOrigin?.()

  const asksAsRemote = (request: Asked) => isMainPage(request) && mainFrameMicrophone(request, activeRemote())

  const isMainPage = ({ page }: Asked) => page !== undefined && page === context.mainContents()

  function decide(request: Asked): boolean {
    if (appPermissionAllowed(request, context.rendererOrigin())) return true
    if (!isMainPage(request)) return false
    const cloud = context.cloudHomeOrigin()
    return (
      mainFrameMicrophone(request, cloud) ||
      (asksAsRemote(request) && context.activeRemoteMicrophone?.() === true) ||
      remoteClipboardWriteAllowed(request, activeRemote()) ||
      remoteClipboardWriteAllowed(request, cloud) ||
      notifiesAs(request, context.homeOrigin?.()) ||
      notifiesAs(request, activeRemote())
    )
  }

  const decideNow = (request: Asked) => decide(request) && !(asksAsRemote(request) && context.activeRemoteInDoubt?.())

  return {
    /** May wait for the sign-in and for the person. After each wait everything is looked at anew. */
    async ask(request: Asked): Promise<boolean> {
      if (decideNow(request)) return true
      // Any page's own microphone request could turn out to be My Cloud's.
      const restoring =
        isMainPage(request) && mainFrameMicrophone(request, request.url) ? context.cloudHomeRestoring?.() : undefined
      if (restoring) {
        await restoring.catch(() => {})
        if (decideNow(request)) return true
      }
      const answered = asksAsRemote(request) ? context.askRemoteMicrophone?.(activeRemote()) : undefined
      if (!answered) return false
      await answered.catch(() => {})
      return decideNow(request)
    },
    check: decideNow,
    /** Whether a page would be given the microphone without any question. */
    pageMicrophone({ page, frame }: Partial<Sender> = {}): 'allowed' | 'refused' {
      const request = {
        page,
        name: 'media',
        url: frame?.url() ?? '',
        isMainFrame: frame?.main ?? false,
        mediaTypes: ['audio'],
      }
      return decide(request) ? 'allowed' : 'refused'
    },
  }
}
export type AppPermissions = ReturnType<typeof appPermissionHandlers>
