import type { Desk } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { agrees } from '../../ground/agrees.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { Avoided } from './doubted-place.ts'

/** Says why a start didn't open the place of the last one, with a button that does. */
export async function tellAvoided(
  { place: { id, name, origin }, why }: Avoided,
  {
    desk,
    window,
    open,
    t,
  }: { desk: Pick<Desk, 'ask'>; window: AppWindow | undefined; open: (id: string) => unknown; t: NativeText },
) {
  const reasons = {
    hung: () => t('native.cloud.hung'),
    changed: () => t('native.home.serverChanged', { name }),
    silent: () => t('native.connect.unreachable', { host: new URL(origin).host }),
  }
  const question = {
    message: t('native.dialog.unreachable.title', { name }),
    detail: reasons[why](),
    buttons: [t('cloudHome.tryAgain'), t('native.common.ok')],
    // Only a click opens what may be somebody else's page.
    preferred: 1,
  }
  if (await agrees(desk, question, window)) open(id)
}
