import * as v from 'valibot'
import { cleanEmail } from '../../ground/clean-email.ts'
import { isConnectorToken } from '../../ground/token-forms.ts'

/** What this computer, its account and the control plane tell each other. */

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i
export const isUuid = (value: unknown): value is string => typeof value === 'string' && UUID.test(value)

/** The bare origin of an address that has nothing else to it; an empty text for any other, and for plain http. */
export function httpsOrigin(value: unknown): string {
  const url = typeof value === 'string' ? URL.parse(value.trim()) : null
  return url?.protocol === 'https:' && isBare(url) ? url.origin : ''
}

/** Whether an address names a server and nothing on it. */
export const isBare = ({ username, password, pathname, search, hash, href }: URL): boolean =>
  !username && !password && pathname === '/' && !search && !hash && !/[?#]$/.test(href)

const text = v.string()
const emailForm = v.pipe(v.unknown(), v.transform(cleanEmail), v.string())
export const originForm = v.pipe(v.unknown(), v.transform(httpsOrigin), v.nonEmpty())
export const connectorTokenForm = v.custom<string>(isConnectorToken)
const userIdForm = v.pipe(text, v.minLength(1), v.maxLength(256))

export const userForm = v.object({ id: userIdForm, email: emailForm })
export type ControlPlaneUser = v.InferOutput<typeof userForm>

export const clientInstanceForm = v.pipe(text, v.regex(/^[A-Za-z0-9][\w.:-]{0,127}$/))

/** One computer of an account. */
export const installationForm = v.object({
  id: v.custom<string>(isUuid),
  clientInstanceId: clientInstanceForm,
  name: v.fallback(text, 'This computer'),
})
export type Installation = v.InferOutput<typeof installationForm>
