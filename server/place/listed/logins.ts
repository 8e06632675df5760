import { itemKey } from '../../../desktop/moves/cloud-send/kinds.ts'
import type { List } from './listed.ts'

/** Of what is secret, a hash only tells when it last changed. */
export const logins: List = ({ workspace: { logins, secrets, onePassword } }) => {
  const { token, changedAt, grants, itemGrants } = onePassword.get()
  return [
    ...logins.all().map(({ id, site, username, exactHost, changedAt }) => ({
      key: itemKey.login(String(site), String(username), exactHost ? String(site) : undefined),
      kind: 'login' as const,
      label: String(site),
      detail: String(username),
      id,
      parts: () => ({ saved: changedAt }),
    })),
    ...secrets.all().map(({ id, name, changedAt }) => ({
      key: itemKey.secret(id),
      kind: 'secret' as const,
      label: String(name),
      id,
      parts: () => ({ saved: changedAt }),
    })),
    ...(token
      ? [
          {
            key: itemKey.onePassword(),
            kind: '1password' as const,
            label: '1Password',
            parts: () => ({ token: changedAt, vaults: { grants, itemGrants } }),
          },
        ]
      : []),
  ]
}
