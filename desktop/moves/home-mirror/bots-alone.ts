import * as v from 'valibot'
import { cleaner, fittingItems, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { ServerRequest } from '../../this-computer/workspaces/own-copy-guard.ts'
import { MANIFEST_WITHOUT_FILES, readManifest } from '../cloud-send/check/manifest.ts'
import { automationsOn, switchOn } from '../one-home/automations.ts'
import { readNote } from './mirror-state.ts'

const HERE = '/api/home-lease/here'
const FREEZE = '/api/move/freeze'
const document = cleaner(v.object({ v: v.literal(1), keys: fittingItems(v.string()), account: lenient(v.string()) }))

/**
 * The bots can be here without the app's own files, as on a new computer to which only their folder was copied. If they were
 * shared with a Cloud, they would wait for it for good: nobody here knows any more which one it is. It may go on with what they
 * do by themselves, so that this is off here until its account is, or any where nobody knows whose it is.
 */
export function createAlone({
  request,
  file,
  folder,
}: {
  readonly request: ServerRequest
  readonly file: JsonFile
  /** In their folder: with whose Cloud they are shared. */
  readonly folder: JsonFile
}) {
  const ask = async (route: string, method: string, json?: object) => {
    const answer = await request(route, { method, json })
    return answer.ok ? Object(await answer.json()) : {}
  }
  const kept = () => document(file.read())

  return {
    /** Answers whether they waited; nothing while this computer's server doesn't say. */
    async goOn(): Promise<boolean | undefined> {
      const { state } = await ask(HERE, 'GET')
      if (state === undefined) return undefined
      if (state !== 'waiting') {
        // Nobody need ask again.
        folder.write(null)
        return false
      }
      // Unless they live elsewhere.
      if ((await ask(FREEZE, 'GET')).frozen !== false) return false
      const listed = await readManifest(await ask(MANIFEST_WITHOUT_FILES, 'GET'))
      if (!listed) return undefined
      const on = [...automationsOn(listed)].flatMap(([key, isOn]) => (isOn ? key : []))
      // On disk first: nobody else knows that they were on.
      file.write({ v: 1, keys: [...new Set([...(kept()?.keys ?? []), ...on])], account: readNote(folder)?.account })
      const { frozen } = await ask(FREEZE, 'DELETE', { automations: 'off' })
      const isOff = frozen === false && (await ask(HERE, 'POST', { v: 1, state: 'off', routines: {} })).state === 'off'
      return isOff || undefined
    },
    /** They wait again, as they came: shared with My Cloud, what is off here would go off there. */
    async end(account: string | undefined): Promise<void> {
      const { keys = [], account: whose = account } = kept() ?? {}
      if (!keys.length || whose !== account) return
      if ((await ask(HERE, 'POST', { v: 1, state: 'waiting', routines: {} })).state !== 'waiting') return
      for (const key of keys) {
        const { method, route, body } = switchOn(key) ?? {}
        if (method && route) await request(route, { method, json: body })
      }
      file.write({ v: 1, keys: [] })
    },
  }
}
