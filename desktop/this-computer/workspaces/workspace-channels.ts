import type { Hub } from '../../../platform/hub.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import type { LocalProfiles } from './local-profiles.ts'
import { profilePlace } from './switcher-workspaces.ts'

/** Lets this computer's own page make, change and remove the workspaces of this computer. */
export function installWorkspaceChannels({
  hub,
  guard,
  profiles,
  open,
  t,
}: {
  hub: Pick<Hub, 'answer'>
  guard: Guard
  profiles: LocalProfiles
  /** As a click on the workspace does. Tells the person when it can't. */
  open: (id: string) => void
  t: NativeText
}) {
  const answer = (channel: string, handler: Parameters<Guard>[1]) => hub.answer(channel, guard(channel, handler))
  const text = (value: unknown) => (typeof value === 'string' ? value : '')

  /** The workspace of a circle that is listed now. */
  function listed(circle: unknown): string {
    const found = profiles.places({ activeLocal: false }).find(({ id }) => profilePlace(id) === circle)
    if (!found) throw new Error(t('native.places.noLongerHere'))
    return found.id
  }

  answer('workspaces:local-new', (_, name, color) => {
    if (!profiles.creatable()) throw new Error(t('native.places.cannotAdd'))
    const made = profiles.create({ name: text(name), color: text(color) || null })
    // The page has its answer first: opening replaces it.
    if (made.outcome === 'made') setImmediate(open, made.id)
    return made
  })
  answer('workspaces:local-edit', (_, circle, changes) => {
    const id = listed(circle)
    const { name, color } = Object(changes)
    if (typeof name === 'string') return profiles.rename(id, name)
    if (color === undefined) throw new Error(t('native.places.noLongerHere'))
    return profiles.recolor(id, color === null ? null : text(color))
  })
  answer('workspaces:local-remove', (_, circle) => profiles.remove(listed(circle)))
}
