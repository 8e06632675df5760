import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import type { Life } from '../../../platform/life.ts'
import { ask } from '../../ground/requests.ts'
import { buildDiagnosticsReport } from './diagnostics-report.ts'
import { NO_LINK } from './local-path.ts'
import { readSafeLogTail } from './log-tail.ts'

const SERVER_MS = 3_000

/** Gathers the report on this app. What can't be had is left out; this never fails. */
export async function gatherDiagnostics({
  life,
  serverPort,
}: {
  readonly life: Life
  readonly serverPort: () => number
}): Promise<string> {
  const tail = (name: string) => readSafeLogTail(join(life.folder('logs'), name))
  const [configuration, performance, serverLog, crashLog, updaterLog] = await Promise.all([
    askServer('/api/config'),
    askServer('/api/diagnostics/performance'),
    tail('server.log'),
    tail('desktop-crashes.log'),
    tail('updater.log'),
  ])
  const { packaged, version } = life.facts
  const { platform, arch, versions } = process
  return buildDiagnosticsReport({
    app: {
      version,
      platform,
      arch,
      engine: life.engineVersion(),
      node: versions.node,
      packaged,
      uptimeSeconds: Math.round(process.uptime()),
    },
    configuration,
    timings: typeof performance?.text === 'string' ? performance.text : '',
    crashLog,
    serverLog,
    updaterLog,
  })

  /** As anybody on this computer could: the answer must not depend on who the owner is. */
  async function askServer(path: string) {
    const address = `http://127.0.0.1:${serverPort()}${path}`
    const answer = await ask(address, { fetch, wholeMs: SERVER_MS, maxBytes: Number.POSITIVE_INFINITY })
    if (answer.outcome !== 'answer' || !answer.ok) return undefined
    return answer.json as Readonly<Record<string, unknown>> | null
  }
}

/** Writes a text that only its owner may read, also over a file that others could. Fails at a link. */
export async function writeForOwner(path: string, text: string) {
  await using file = await open(path, constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | NO_LINK, 0o600)
  await file.chmod(0o600)
  await file.writeFile(text)
}
