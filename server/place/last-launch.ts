import { join } from 'node:path'
import * as v from 'valibot'
import { replaceFile } from '../../desktop/ground/json-file.ts'

const times = v.record(v.string(), v.number())
const part = v.looseObject({ launchId: v.string(), marks: times, spans: times })

/** How long this computer's last start took, as the desktop that began it tells. */
export function createLastLaunch({ dataDir, launchId }: { dataDir: string; launchId?: string | undefined }) {
  let last: v.InferOutput<typeof part> | undefined

  return {
    /** False for a launch that isn't the one that started this server. */
    take(given: unknown): boolean {
      const read = v.safeParse(part, given)
      if (!read.success || read.output.launchId !== launchId) return false
      last = read.output
      replaceFile(join(dataDir, 'last-launch.json'), JSON.stringify(last))
      return true
    },
    /** For a report that people send to the makers. */
    text(): string {
      if (!last) return ''
      const lines = Object.entries({ ...last.marks, ...last.spans }).map(([name, ms]) => `${name}=${ms}ms`)
      return ['## Performance', ...lines].join('\n')
    },
  }
}
