import { isUuid } from './forms.ts'

/** What a page may know of a failure. */
export type Problem = 'unconfigured' | 'unreachable' | 'sign_in' | 'busy' | 'limit' | 'update' | 'address' | 'failed'

interface Failure {
  /** To the person. */
  readonly says: string
  /** "failed" where none is named. */
  readonly problem?: Problem
  /** It may pass by itself. */
  readonly passes?: true
}

const REFUSED = { says: 'Your sign-in expired. Email yourself a new code to reconnect.', problem: 'sign_in' } as const
const FAILED: Failure = {
  says: 'The secure connection request could not be completed. Local pairing still works; try again.',
}

/** All that the control plane refuses with, or that keeps it from answering, and what it means. */
const FAILURES: { readonly [code: string]: Failure } = {
  invalid_email: { says: 'Enter a valid email address.', problem: 'sign_in' },
  invalid_request: { says: 'The secure connection request was not accepted. Check the details and try again.' },
  invalid_otp: { says: 'That code is not valid. Check the email and try again.', problem: 'sign_in' },
  otp_expired: { says: 'That code expired. Email yourself a new one.', problem: 'sign_in' },
  unauthorized: REFUSED,
  signed_out: REFUSED,
  forbidden: {
    says: 'The secure connection request was not allowed. Try signing in again.',
    problem: 'sign_in',
  },
  network_unavailable: {
    says: 'Marlzelk could not reach its secure connection service. Check your internet and try again.',
    problem: 'unreachable',
    passes: true,
  },
  control_plane_unavailable: {
    says: 'Secure access is not available right now. Local pairing still works.',
    problem: 'unreachable',
    passes: true,
  },
  rate_limited: {
    says: 'Too many attempts were made. Wait a little, then try again.',
    problem: 'busy',
    passes: true,
  },
  credential_rotation_rate_limited: {
    says: 'This computer was reconnected too often. Wait a little, then try again.',
    problem: 'busy',
    passes: true,
  },
  installation_limit_reached: {
    says: 'This account has reached its computer limit. Remove an old computer and try again.',
    problem: 'limit',
  },
  installation_exists: { says: 'This computer is already connected. Try again to recover it.' },
  endpoint_busy: {
    says: 'The secure connection is still being prepared. Try again in a moment.',
    problem: 'busy',
    passes: true,
  },
  endpoint_rate_limited: {
    says: 'The secure connection service is busy right now. Local Wi-Fi and Tailscale pairing still work; try again in {wait}.',
    problem: 'busy',
    passes: true,
  },
  endpoint_capacity: {
    says: 'Secure HTTPS links are temporarily full. Try again in {wait}, or pair on this Wi-Fi or with Tailscale.',
    problem: 'busy',
    passes: true,
  },
  endpoint_unavailable: {
    says: 'The secure connection service could not finish setup. Local Wi-Fi and Tailscale pairing still work. If this keeps happening, contact support with the error reference.',
    passes: true,
  },
  endpoint_cleanup_pending: { says: 'The secure connection is still being removed. Try signing out again shortly.' },
  update_required: {
    says: 'This version of Zelk can no longer make secure links. Update Zelk, then try again. Local Wi-Fi and Tailscale pairing still work.',
    problem: 'update',
  },
  internal_error: {
    says: 'The secure connection service had a problem. Local pairing still works; try again.',
    passes: true,
  },
  invalid_response: { says: 'The secure connection service returned an unexpected response. Try again.' },
}

const MAX_WAIT_MS = 86_400_000

/** The one failure of every call to the control plane. It holds no address, no token and no words but its code. */
export class ControlPlaneError extends Error {
  override readonly name = 'ControlPlaneError'
  readonly code: string
  /** 0 when nobody answered, or nobody was asked. 401 is the final refusal of whoever signed the request. */
  readonly status: number
  /** By which its support finds the request, or an empty text. */
  readonly requestId: string
  /** How long it wants to be left alone. */
  readonly retryAfterMs: number
  /** Why this computer is to go without an address and use the relay, with the code "relay_capable" alone. */
  readonly tunnel: 'retired' | 'full' | undefined

  constructor(code: string, status = 0, requestId: unknown = '', retryAfterMs = 0, tunnel?: unknown) {
    super(code)
    this.code = code
    this.status = status
    this.requestId = isUuid(requestId) ? requestId : ''
    this.retryAfterMs = Number.isSafeInteger(retryAfterMs) ? Math.min(Math.max(retryAfterMs, 0), MAX_WAIT_MS) : 0
    this.tunnel = code === 'relay_capable' && (tunnel === 'retired' || tunnel === 'full') ? tunnel : undefined
  }
}

const failureOf = (error: unknown) =>
  (error instanceof ControlPlaneError && Object.hasOwn(FAILURES, error.code) && FAILURES[error.code]) || FAILED

/** Whether it may be gone in a while, so that it is worth another try. */
export const mayPass = (error: unknown): error is ControlPlaneError => failureOf(error).passes === true

export const problemOf = (error: unknown): Problem => failureOf(error).problem ?? 'failed'

/** What the person reads of a failure, whatever it is. */
export function sentenceOf(error: unknown): string {
  const { says } = failureOf(error)
  if (!(error instanceof ControlPlaneError)) return says
  const reference = error.requestId && ` Reference: ${error.requestId}.`
  return says.replace('{wait}', waitInWords(error.retryAfterMs)) + reference
}

function waitInWords(ms: number): string {
  const seconds = Math.ceil(ms / 1000)
  if (!seconds) return 'a few minutes'
  return seconds < 90 ? `${seconds} seconds` : `${Math.round(seconds / 60)} minutes`
}

/** The account was refused: it is signed out, whatever is saved here. */
export const isRefused = (error: unknown): boolean => error instanceof ControlPlaneError && error.status === 401

/** For the log. */
export const failureInLog = (error: unknown): string =>
  error instanceof ControlPlaneError
    ? `code=${error.code} status=${error.status || 'none'} ref=${error.requestId || 'none'}`
    : '(not a control-plane answer)'
