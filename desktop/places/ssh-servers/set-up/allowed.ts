import { ALIAS } from '../ssh-config.ts'

/** Below the home folder there. */
export const DEFAULT_FOLDER = '.marlzelk-server'
export const DEFAULT_REMOTE_PORT = 8799

const USER = /^\w[\w.-]{0,31}$/
const IPV6 = /^(?=.*:)[\dA-Fa-f:]{2,39}$/
const VERSION = /^\d{1,4}\.\d{1,4}\.\d{1,4}(?:-[A-Za-z\d][A-Za-z\d.-]{0,39})?$/
const FOLDER = /^(?!\.{1,2}(?:\/|$))[\w.-]+(?:\/(?!\.{1,2}(?:\/|$))[\w.-]+)*$/

const isText = (value: unknown, form: RegExp): value is string => typeof value === 'string' && form.test(value)

// What may stand in a script, or on a command line.
export const isUser = (value: unknown) => isText(value, USER)
export const isVersion = (value: unknown) => isText(value, VERSION)
export const isFolder = (value: unknown) => isText(value, FOLDER)
export const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1024 && Number(value) <= 65_000

type SshTarget =
  | { readonly ok: true; readonly target: string; readonly host: string }
  | { readonly ok: false; readonly problem: 'empty' | 'user' | 'host' }

/** Reads where the person wants to go: a name of their SSH settings, or a user at an address. */
export function sshTarget(given: unknown): SshTarget {
  const target = typeof given === 'string' ? given.trim() : ''
  if (!target) return { ok: false, problem: 'empty' }
  const at = target.lastIndexOf('@')
  const host = target.slice(at + 1)
  if (at >= 0 && !isUser(target.slice(0, at))) return { ok: false, problem: 'user' }
  return ALIAS.test(host) || IPV6.test(host) ? { ok: true, target, host } : { ok: false, problem: 'host' }
}
