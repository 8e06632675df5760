import type { Hub, Sender } from '../../../platform/hub.ts'
import { onlyPages, type PageKindOf } from '../preferences/page-kinds.ts'
import type { UpdatesConsent } from './consent.ts'

/** The question belongs on this computer's own page and on My Cloud's: no other server's page learns the answer or gives one. */
export function installConsentChannels({
  hub,
  pageKind,
  consent,
}: {
  hub: Hub
  pageKind: PageKindOf
  consent: () => Promise<Pick<UpdatesConsent, 'state' | 'choose'>>
}) {
  const guard = onlyPages(pageKind, 'local', 'cloud')
  const channels = {
    'updates-consent:state': async () => (await consent()).state(),
    'updates-consent:choose': async (_: Sender, choice: unknown) => (await consent()).choose(choice),
  }
  for (const [channel, run] of Object.entries(channels)) hub.answer(channel, guard(channel, run))
}
