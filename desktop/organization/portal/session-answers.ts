import * as v from 'valibot'
import { cleaner, isRecord, text, whole } from '../../ground/forms.ts'
import { MODELS_TOKEN, ORGANIZATION_ENDED, ORGANIZATION_TOKEN } from '../../ground/token-forms.ts'
import type { Grant } from './saved-grant.ts'

const MODEL = /^[A-Za-z0-9](?!.*::)[\w./:+-]{0,199}$/
const provider = v.object({
  id: v.picklist(['anthropic', 'openai', 'openrouter']),
  configured: v.boolean(),
  models: v.pipe(v.array(v.pipe(v.string(), v.regex(MODEL))), v.maxLength(500)),
})
/** A company whose models the organization pays for. */
export type Provider = v.InferOutput<typeof provider>

/** Of this very sign-in and no other. Its end may only move ahead. */
const deviceOf = ({ deviceId, organizationId, email }: Grant) => ({
  id: v.literal(deviceId),
  organizationId: v.literal(organizationId),
  email: v.literal(email),
})

/** The portal's word on a sign-in; nothing where any of it isn't as it must be. */
export const readSession = (grant: Grant, answer: unknown) =>
  cleaner(
    v.object({
      desktopContractVersion: v.literal(1),
      modelAccessToken: v.pipe(v.string(), v.regex(MODELS_TOKEN)),
      device: v.object({
        ...deviceOf(grant),
        revokedAt: v.null(),
        expiresAt: whole(grant.expiresAt, Number.MAX_SAFE_INTEGER),
      }),
      organization: v.object({ id: v.literal(grant.organizationId), name: text(100) }),
      providers: v.pipe(
        v.array(provider),
        v.maxLength(3),
        v.check((all) => new Set(all.map(({ id }) => id)).size === all.length),
      ),
      policy: v.optional(v.unknown()),
      branding: v.optional(v.unknown()),
      cloudBackups: v.optional(v.unknown()),
      library: v.optional(v.unknown()),
    }),
  )(answer)
export type Session = NonNullable<ReturnType<typeof readSession>>

/** A sign-in that was made longer, perhaps with another token. */
export const readRenewal = (grant: Grant, answer: unknown) =>
  cleaner(
    v.object({
      device: v.object(deviceOf(grant)),
      expiresAt: whole(grant.expiresAt, Number.MAX_SAFE_INTEGER),
      accessToken: v.fallback(v.pipe(v.string(), v.regex(ORGANIZATION_TOKEN)), grant.token),
    }),
  )(answer)

const enrolling = v.object({
  desktopContractVersion: v.literal(1),
  capabilities: v.object({ desktopEnrollment: v.literal(true) }),
})
const renewing = v.object({ capabilities: v.object({ deviceRenewal: whole(1, Number.MAX_SAFE_INTEGER) }) })
/** What a portal says of itself to everybody. */
export const readConfig = (config: unknown) => ({
  signsIn: v.is(enrolling, config),
  renews: v.is(renewing, config),
  hasEnded: isRecord(config) && config.access === ORGANIZATION_ENDED,
})
