import { existsSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import type { Desk } from '../../../platform/desk.ts'
import { readJson } from '../../ground/requests.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { SERVER_ANSWER_MS } from './credential-saves.ts'

const CONFIG_RELOAD_PATH = '/api/config/reload'

const sections = v.fallback(v.array(v.string()), [])
const reloadAnswer = v.fallback(
  v.variant('ok', [
    v.object({ ok: v.literal(true), applied: sections, restart: sections }),
    v.object({ ok: v.literal(false), code: v.fallback(v.string(), ''), error: v.fallback(v.string(), '') }),
  ]),
  { ok: false, code: '', error: '' },
)

/** Whether a page of this computer's own is on screen. The home screen stands there for a place elsewhere. */
export function localPageShown({
  isRemoteClient,
  pageUrl,
  localOrigin,
  homePath,
}: {
  /** Another computer's pages stand at this computer's address then. */
  readonly isRemoteClient: () => boolean
  readonly pageUrl: string
  readonly localOrigin: string
  readonly homePath: string
}): boolean {
  const page = URL.parse(pageUrl)
  return !isRemoteClient() && page?.origin === localOrigin && page.pathname !== homePath
}

/** The menu's two items for the local server's settings file. It may hold keys, so it is opened, never shown here. */
export function createSettingsFile({
  here,
  dataDir,
  request,
  desk,
  t,
  log,
}: {
  readonly here: () => boolean
  /** The folder of the server that runs here now. */
  readonly dataDir: () => string
  /** Asks that server as its owner. */
  readonly request: (path: string, init: RequestInit) => Promise<Response>
  readonly desk: Pick<Desk, 'ask' | 'openPath' | 'reveal'>
  readonly t: NativeText
  readonly log: (line: string) => void
}) {
  /** What the menu was last built with. */
  let shown: boolean | undefined

  const tell = (message: string, detail: string, kind: 'info' | 'warning' = 'info') =>
    desk.ask({ kind, message: t(message), detail, buttons: [t('native.common.ok')] })
  const tellNotHere = () => tell('native.dialog.settingsFile.notHere', t('native.dialog.settingsFile.notHereDetail'))
  const tellMissing = () => tell('native.dialog.settingsFile.missing', t('native.dialog.settingsFile.missingDetail'))

  return {
    async open() {
      if (!here()) return void (await tellNotHere())
      const file = join(dataDir(), 'config.json')
      if (!existsSync(file)) return void (await tellMissing())
      const reason = await desk.openPath(file).catch((error: Error) => error.message || 'failed')
      if (!reason) return
      log(`settings file: no app opened it (${reason}); showing it in its folder`)
      desk.reveal(file)
    },

    async reload() {
      if (!here()) return void (await tellNotHere())
      const answer = v.parse(reloadAnswer, await askToReload())
      if (answer.ok) {
        const lines = [
          ['native.dialog.settingsReload.applied', answer.applied] as const,
          ['native.dialog.settingsReload.restart', answer.restart] as const,
        ].flatMap(([key, names]) => (names.length > 0 ? [t(key, { sections: names.join(', ') })] : []))
        const detail = lines.join('\n\n') || t('native.dialog.settingsReload.unchanged')
        return void (await tell('native.dialog.settingsReload.done', detail))
      }
      if (answer.code === 'missing') return void (await tellMissing())
      const reason = answer.error || t('native.dialog.settingsReload.notRunning')
      const detail = `${reason}\n\n${t('native.dialog.settingsReload.keptLast')}`
      await tell('native.dialog.settingsReload.failed', detail, 'warning')
    },

    /** Whether the items are on, for a menu that is being built. */
    available() {
      shown = here()
      return shown
    },
    /** Whether the menu needs to be built anew. */
    flipped: () => here() !== shown,
  }

  async function askToReload(): Promise<unknown> {
    try {
      const signal = AbortSignal.timeout(SERVER_ANSWER_MS)
      const read = await readJson(await request(CONFIG_RELOAD_PATH, { method: 'POST', signal }))
      return typeof read === 'string' ? undefined : read.json
    } catch (error) {
      log(`settings reload: ${(error as Error).message}`)
      return undefined
    }
  }
}
