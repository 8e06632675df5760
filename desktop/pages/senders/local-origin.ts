import type { Sender } from '../../../platform/hub.ts'

type Handler = (from: Sender, ...values: unknown[]) => unknown
/** Wraps a channel's handler so that only one class of page gets through to it, checked at every call. */
export type Guard = (channel: string, handler: Handler) => Handler

let localOrigin: string | undefined

/** The origin of this computer's own pages. Until it is known, no page counts as one. */
export function setLocalOrigin(origin: unknown) {
  localOrigin = typeof origin === 'string' && origin ? origin : undefined
}
export const getLocalOrigin = () => localOrigin

/** Where a call comes from. A frame inside a page never borrows the page's own address. */
export function senderOrigin(from: Partial<Sender> | undefined): string | undefined {
  try {
    return URL.parse(addressOf(from))?.origin
  } catch {
    return undefined // The page is gone.
  }
}

function addressOf({ page, frame }: Partial<Sender> = {}): string {
  const address = frame?.url()
  if (address) return address
  if (frame && !frame.main) return ''
  // A main frame has no address for a moment while it navigates: it counts as what its page shows.
  return page?.url() ?? ''
}

export const isLocalSender = (from: Partial<Sender> | undefined) =>
  localOrigin !== undefined && senderOrigin(from) === localOrigin

/** For what touches this computer: any frame of this computer's own pages. */
export const localOnly: Guard = (channel, handler) =>
  guard(isLocalSender, `${channel} is only available while using the local server`, handler)

/** As `localOnly`, for a page that stands still until it has its answer. */
export const localOnlySync =
  (_channel: string, handler: Handler, denied: unknown = false): Handler =>
  (from, ...values) =>
    isLocalSender(from) ? handler(from, ...values) : denied

/** For what means the same whichever server the page came from: a Cloud of the person's own may ask it too. */
export const thisComputerGuard =
  (ownCloudPage: (from: Sender) => unknown): Guard =>
  (channel, handler) =>
    guard(
      (from) => isLocalSender(from) || isExactlyTrue(() => ownCloudPage(from)),
      `${channel} is only available while using the local server or your own Cloud`,
      handler,
    )

/** Runs the handler for senders that pass; others get the refusal's words. */
export function guard(passes: (from: Sender) => boolean, refusal: string, handler: Handler): Handler {
  return (from, ...values) => {
    if (!passes(from)) throw new Error(refusal)
    return handler(from, ...values)
  }
}

/** A check that fails, or answers anything but true, refuses. */
export function isExactlyTrue(check: () => unknown): boolean {
  try {
    return check() === true
  } catch {
    return false
  }
}
