import { neverFromCloud, validWirePath } from '../../desktop/files-sync/rules.ts'
import type { SharedFolders } from '../workspace/shared-folders.ts'
import type { Deed } from './deeds.ts'

/** "save report.md Hello" has the built-in bot write that file into its folder for this conversation. */
export const fileDeeds = (folders: Pick<SharedFolders, 'write'>): readonly Deed[] => [
  {
    told: /^save (\S+)\s?(.*)$/is,
    does({ bot, thread }, path = '', text = '') {
      if (!validWirePath(path) || neverFromCloud(path)) throw new Error(`${path} is no name for a file.`)
      folders.write({ botId: bot, threadId: thread, path, text })
      return { says: `I saved ${path}.` }
    },
  },
]
