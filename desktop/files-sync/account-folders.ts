import { hash } from 'node:crypto'
import { join } from 'node:path'
import * as v from 'valibot'
import { cleaner } from '../ground/forms.ts'
import { jsonFile } from '../ground/json-file.ts'

const owner = cleaner(v.object({ accountId: v.pipe(v.string(), v.nonEmpty()) }))

/**
 * Where each account's files are known: no folder of one person's may ever go into another's Cloud. The first account has
 * the root itself.
 */
export function createAccountFolders(root: string) {
  const file = jsonFile(join(root, 'account.json'))

  /** Null while it is nobody's yet; nothing where it is somebody's who can't be read. */
  function rootOwner(): string | null | undefined {
    try {
      return owner(file.read())?.accountId
    } catch (error) {
      return (error as NodeJS.ErrnoException).code === 'ENOENT' ? null : undefined
    }
  }

  return {
    root,
    rootOwner,
    of(accountId: string): string {
      if (rootOwner() === null) file.write({ accountId })
      if (rootOwner() === accountId) return root
      return join(root, 'accounts', hash('sha256', accountId).slice(0, 32))
    },
  }
}
