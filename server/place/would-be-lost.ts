import { type Row, refused } from '../http.ts'
import { isReplacedNext } from '../workspace/backup.ts'
import type { Stop } from './stop.ts'

/** What the person says to their bots, and makes and changes of them. */
const THEIRS = /^\w+ \/api\/((bots|groups|routines|webhooks|app-triggers|calendar-calls)\b|threads\/:thread$)/

/** A place takes nothing that would stay behind: while its bots live elsewhere, and until a backup replaces all of it. */
export function refuseWhatWouldBeLost(
  rows: readonly Row[],
  { dataDir, stop }: { readonly dataDir: string; readonly stop: Stop },
): readonly Row[] {
  return rows.map((row) => {
    if (/^GET | \/api\/workspace-backup\//.test(row.at)) return row
    const isTheirs = THEIRS.test(row.at)
    // Pages make a refused message a draft again. All else may be tried again, by moves as well.
    const status = /\/(messages|tasks)\b/.test(row.at) ? 409 : 503
    return {
      ...row,
      // Only now has the whole request been read.
      answer(asked) {
        if (isReplacedNext(dataDir)) return refused(503, 'this server is about to start again')
        if (isTheirs && stop.on()) return refused(status, 'the bots here have moved', { code: 'moved' })
        return row.answer(asked)
      },
    }
  })
}
