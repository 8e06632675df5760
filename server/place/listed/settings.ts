import { itemKey } from '../../../desktop/moves/cloud-send/kinds.ts'
import type { List } from './listed.ts'

export const settings: List = ({ workspace: { settings } }) => {
  const { profile, language } = settings.read()
  const { name, email, aboutMe } = Object(profile)
  const listed = (key: string, parts: object) => ({
    key: itemKey.setting(key),
    kind: 'setting' as const,
    label: key,
    parts: () => ({ ...parts }),
  })
  return [listed('profile', { name, email, about: aboutMe }), listed('language', { value: language })]
}
