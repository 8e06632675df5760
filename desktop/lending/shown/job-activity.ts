import type { SharedFolder, SharedOperation } from '../job.ts'
import { withoutKeys } from '../jobs/mcp/mcp-server.ts'
import type { Visit } from '../loop/device-links.ts'
import type { Done } from '../loop/loops.ts'
import type { Activity } from './activity-log.ts'

/** What the person may read later of a job: what was asked for, and never what it carried or brought. */
export function jobActivity({ place, folders, operation, result }: Done): Activity {
  if (!operation) return { place, action: 'invalid', detail: '', ok: false, error: 'Refused a malformed request' }
  // Other programs answer as they like.
  const [first] = Array.isArray(result.content) ? result.content : []
  return {
    place,
    action: operation.action,
    detail: detailOf(operation, folders),
    ok: result.isError !== true,
    error: first?.type === 'text' ? withoutKeys(first.text, operation.server) : '',
  }
}

/** What a Cloud's browser opened by way of this computer. */
export const visitActivity = ({ place, host, refused }: Visit): Activity => ({
  place,
  action: host === undefined ? 'chrome' : 'internet',
  detail: host ?? '',
  ok: refused === undefined,
  error: refused,
})

function detailOf(operation: SharedOperation, folders: readonly SharedFolder[]): string {
  const { action, folder_id, path, command = '', tool_name = '' } = operation
  const server = typeof operation.server?.name === 'string' ? operation.server.name : ''
  if (action === 'run_command') return command
  if (action === 'computer_call') return tool_name.slice(0, 100)
  if (action === 'mcp_tools') return server.slice(0, 100)
  if (action === 'mcp_call') return `${server} ${tool_name}`
  if (action === 'computer_tools') return ''
  // The name is the one by which the person lent it, whatever the server calls it.
  const folder = folders.find(({ id }) => id === folder_id)?.name ?? 'unknown folder'
  return path ? `${folder}/${path}` : folder
}
