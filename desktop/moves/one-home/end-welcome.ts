import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { WELCOME_VERSION } from '../../this-computer/workspaces/first-settings.ts'
import type { HomeHere } from './needs.ts'

const welcomed = cleaner(v.object({ onboarding: v.object({ completedAt: v.string() }) }))

/** Bots that came home aren't greeted as a newcomer's. */
export async function endWelcome({ json, call }: Pick<HomeHere, 'json' | 'call'>, at = new Date()) {
  if (welcomed(await json('/api/config'))) return
  await call('PATCH', '/api/config', { onboarding: { completedAt: at.toISOString(), version: WELCOME_VERSION } })
}
