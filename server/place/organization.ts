import { rmSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import { cleaner } from '../../desktop/ground/forms.ts'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import type { Deed } from './deeds.ts'
import { libraryForm, type Packages } from './packages.ts'

const provider = v.object({ id: v.string(), configured: v.boolean(), models: v.array(v.string()) })
const connectionForm = v.object({
  portalOrigin: v.string(),
  organizationName: v.string(),
  expiresAt: v.number(),
  providers: v.array(provider),
  suspended: v.optional(v.string()),
})
const policyForm = v.looseObject({ companyModelsOnly: v.boolean(), remoteAccess: v.boolean(), expiresAt: v.number() })
const toldForm = v.object({
  connection: v.nullish(connectionForm),
  policy: v.nullish(policyForm),
})
type Told = v.InferOutput<typeof toldForm>

const requestId = v.string()
const messageForm = v.variant('type', [
  v.object({
    type: v.literal('marlzelk:managed-desktop'),
    requestId,
    connection: v.nullable(v.object({ ...connectionForm.entries, token: v.string() })),
  }),
  v.object({ type: v.literal('marlzelk:managed-desktop-policy'), requestId, policy: v.nullable(policyForm) }),
  v.object({ type: v.literal('marlzelk:managed-desktop-identity'), requestId }),
  v.object({ type: v.literal('marlzelk:managed-library'), requestId, library: v.nullable(libraryForm) }),
])
const read = cleaner(messageForm)
const answerForm = v.object({ text: v.string() })

/** What the person's organization gives to the bots on this computer, and asks of them, as the desktop told it last. */
export function createOrganization({
  dataDir,
  packages,
  now,
  fetch,
}: {
  dataDir: string
  packages: Packages
  now(): number
  fetch: typeof globalThis.fetch
}) {
  const path = join(dataDir, 'organization.json')
  const file = jsonFile(path)
  let told = savedIn(file)
  let isSaved = true
  /** In memory alone: after a start, the desktop brings it anew. */
  let token: string | undefined

  const live = <Part extends { readonly expiresAt: number }>(part: Part | null | undefined) =>
    part && part.expiresAt > now() ? part : undefined
  function keep(news: Told) {
    const next = { ...told, ...news }
    const isNew = JSON.stringify(next) !== JSON.stringify(told)
    told = next
    if (isSaved && !isNew) return
    try {
      file.write(next)
      isSaved = true
    } catch {
      // On a full disk, nothing is better than what no longer holds. The desktop says it again each minute.
      rmSync(path, { force: true })
      isSaved = false
    }
  }
  const providers = () => live(told.connection)?.providers.filter(({ configured }) => configured) ?? []

  return {
    /** Answers the desktop's message; nothing for one that is about something else. */
    learn(message: unknown): object | undefined {
      const news = read(message)
      if (!news) return undefined
      if ('connection' in news) {
        token = news.connection?.token
        keep({ connection: news.connection && v.parse(connectionForm, news.connection) })
        // It comes every minute, and what was missing of the packages may be there by now.
        packages.install()
      } else if ('library' in news) packages.publish(news.library)
      else if ('policy' in news) keep({ policy: news.policy })
      return { type: 'marlzelk:managed-desktop-result', requestId: news.requestId, ok: true }
    },
    packages,
    /** Whether the bots here may use its models alone. */
    alone: () => live(told.policy)?.companyModelsOnly === true,
    /** What the person may know of its rules. */
    rules: () => live(told.policy),
    engines: () =>
      providers().map(({ id, models }) => ({
        instanceId: `organization-${id}`,
        displayName: `${told.connection?.organizationName} (${id})`,
        driverKind: id,
        access: 'custom',
        models,
        snapshot: { state: 'available', authenticated: true, freeFallback: false },
      })),
    /** "ask acme-large: …" has one of its models answer. */
    deeds: (): readonly Deed[] => [
      {
        told: /^ask ([\w./:+-]+?): (.+)$/is,
        isMeant: () => providers().length > 0,
        async does(_, model = '', text = '') {
          const connection = live(told.connection)
          if (!connection || !providers().some(({ models }) => models.includes(model)))
            throw new Error(`there is no model ${model} here.`)
          if (connection.suspended) throw new Error(`${connection.organizationName} has no access to it now.`)
          const answer = await fetch(`${connection.portalOrigin}/api/models/answer`, {
            method: 'POST',
            headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
            body: JSON.stringify({ model, text }),
          }).catch(() => undefined)
          if (!answer?.ok) throw new Error(`${connection.organizationName} doesn’t answer.`)
          return { says: v.parse(answerForm, await answer.json()).text }
        },
      },
    ],
  }
}

function savedIn(file: { read(): unknown }): Told {
  try {
    return v.parse(toldForm, file.read())
  } catch {
    return {}
  }
}
