import type { Desk } from '../../../platform/desk.ts'
import type { Hub, Sender } from '../../../platform/hub.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import type { ForgetEnvironment } from './forget-place.ts'
import type { createNewFolder } from './new-folder.ts'
import type { ServerFromLink } from './server-from-link.ts'

/** What this computer's own page may do to the saved places. */
export function installPlaceChannels({
  hub,
  localWorkspaceOnly,
  desk,
  mainWindow,
  createLocalEnvironment,
  addFromLink,
  forgetEnvironment,
  t,
}: {
  hub: Pick<Hub, 'answer'>
  localWorkspaceOnly: Guard
  desk: Pick<Desk, 'pickFolder'>
  mainWindow: () => AppWindow | undefined
  createLocalEnvironment: ReturnType<typeof createNewFolder>
  addFromLink: ServerFromLink['addFromLink']
  forgetEnvironment: ForgetEnvironment
  t: NativeText
}) {
  const textOr = <Other>(value: unknown, other: Other) => (typeof value === 'string' ? value : other)

  async function pickDir() {
    const window = mainWindow()
    const path = window && (await desk.pickFolder({ title: t('native.picker.dataFolder') }, window))
    return path ? { ok: true, path } : { ok: false }
  }

  const channels: Readonly<Record<string, (from: Sender, ...values: unknown[]) => unknown>> = {
    'environments:create': (_, name, dir) => createLocalEnvironment(textOr(name, ''), textOr(dir, undefined)),
    'environments:pick-dir': pickDir,
    'environments:add-from-link': (_, link, name) => addFromLink(link, textOr(name, undefined)),
    'environments:forget': (_, id, purge) => forgetEnvironment(textOr(id, ''), { purge: purge === true }),
  }
  for (const [channel, run] of Object.entries(channels)) hub.answer(channel, localWorkspaceOnly(channel, run))
}
