import { folderThere } from '../../ground/folder-there.ts'
import type { FileAction, JobGrant, SharedOperation, SharedResult } from '../job.ts'
import type { AtWork } from './at-work.ts'
import { isProtected, protectedPlaces } from './boundary/protected-places.ts'
import { refuseChange } from './boundary/refused-changes.ts'
import { allowedWay, type Way } from './boundary/walk.ts'
import { changeFile } from './files/change-file.ts'
import { listFiles, readFile } from './files/read-files.ts'
import { unlessStopped } from './heed-stop.ts'
import { mcpRefusal, OWN_PORT, readMcpServer, withoutKeys } from './mcp/mcp-server.ts'
import { isOwnPort } from './mcp/own-ports.ts'
import type { LentDriver } from './programs/screen-link.ts'
import { ForeignWords, PROTECTED, Refusal, STOPPED } from './refusal.ts'
import { sendable, sharedComputerError, sharedResult } from './shared-result.ts'
import { sharedCommand } from './terminal/shared-command.ts'

export interface AskedJob {
  /** It alone says what may be done, whatever the operation asks for. */
  readonly grant: JobGrant
  readonly operation: SharedOperation
  /** The person's folder. */
  readonly home: string
  readonly protectedPaths: readonly string[]
  /** Of apps and screen. Missing where the job doesn't use them. */
  readonly driver?: LentDriver | undefined
  /** The ports on which the app listens, for MCP jobs. */
  readonly ownPorts?: readonly number[] | undefined
  /** At which an MCP server may be looked for. */
  readonly addresses?: readonly string[] | undefined
}

export async function doSharedOperation(job: AskedJob, at: AtWork): Promise<SharedResult> {
  try {
    if (at.signal.aborted) throw new Refusal(STOPPED)
    if (job.grant.enabled !== true) throw new Refusal('Computer sharing is off')
    return sendable(await doAction(job, at))
  } catch (error) {
    // What it saw counts no more. The next job begins anew.
    at.programs.endScreen(job.operation.computer_id)
    return sharedComputerError(error, [job.home, ...job.grant.folders.map(({ path }) => path)])
  }
}

async function doAction(job: AskedJob, at: AtWork): Promise<unknown> {
  const { action } = job.operation
  switch (action) {
    case 'run_command':
      return runCommand(job, at)
    case 'computer_tools':
    case 'computer_call':
      if (job.grant.computer !== true || !job.driver)
        throw new Refusal('Computer control is not enabled for this server')
      return at.programs.screen(job.operation.computer_id, job.driver).call(job.operation, at.signal)
    case 'mcp_tools':
    case 'mcp_call':
      return useMcpServer(job, at)
    case 'list_files':
    case 'read_file':
    case 'write_file':
    case 'edit_file':
    case 'append_file':
    case 'delete_file':
      return sharedResult(await useFolder(job, action, at))
    default:
      throw new Refusal('Unsupported shared-computer operation')
  }
}

async function useMcpServer(
  { grant, operation, home, ownPorts = [], addresses }: AskedJob,
  { programs, signal }: AtWork,
) {
  const server = readMcpServer(operation.server)
  if (!server) throw new Refusal('Invalid computer request')
  const refusal = mcpRefusal(grant, server)
  if (refusal) throw new Refusal(refusal)
  const where = { home, localAppData: process.env.LOCALAPPDATA, known: ownPorts }
  if ('url' in server && (await isOwnPort(server.url, where))) throw new Refusal(OWN_PORT)
  if ('url' in server && addresses?.length === 0)
    throw new Refusal(`At the address of ${server.name}, a program of another user of this computer answers`)
  const found = 'url' in server ? { ...server, addresses } : server
  try {
    return await programs.mcp(operation.computer_id, home).call(found, operation, signal)
  } catch (error) {
    throw error instanceof ForeignWords ? new ForeignWords(withoutKeys(error.message, server)) : error
  }
}

async function runCommand({ grant, operation, home }: AskedJob, at: AtWork) {
  if (grant.terminal !== true) throw new Refusal('Terminal access is not enabled for this server')
  const { command, timeout_seconds: seconds } = operation
  const cwd = await unlessStopped(at.signal, startFolder(grant, home))
  return sharedCommand(command, { ...at, cwd, seconds })
}

async function startFolder({ folders }: JobGrant, home: string): Promise<string> {
  for (const { path } of folders) if (await folderThere(`${path}/.`)) return path
  return home
}

async function useFolder(job: AskedJob, action: FileAction, { signal }: AtWork): Promise<object> {
  const { grant, operation, home } = job
  const folder = grant.folders.find(({ id }) => id === operation.folder_id)
  if (!folder) throw new Refusal('This folder has not been shared with this server')
  const places = protectedPlaces(job.protectedPaths)

  const look = (refuse = (_: Way) => {}): Way =>
    allowedWay(folder, operation.path, (way) => {
      if (isProtected(way, places)) throw new Refusal(PROTECTED)
      refuse(way)
    })
  switch (action) {
    case 'list_files':
      return listFiles(look, places)
    case 'read_file':
      return readFile(operation, look, signal)
    default:
      return changeFile(action, operation, () => look((way) => refuseChange({ folder, way, places, home })), signal)
  }
}
