/** What this program says it keeps to. The app takes no driver that says otherwise. */
export const DRIVER_VERSION = '0.63.3'
export const MCP_PROTOCOL_VERSION = '2025-06-18'
const SCHEMA_VERSION = '1'
const CAPABILITY_VERSION = '1'

/** The file that the app starts, which can be a copy. */
const OWN_PATH = process.env.CUA_DRIVER_FILE ?? ''

export const manifest = () => ({
  schema_version: SCHEMA_VERSION,
  binary_version: DRIVER_VERSION,
  mcp_invocation: { command: OWN_PATH, args: ['mcp'] },
})

/** Who answers on a socket, so that nobody takes another program for it. */
export const identity = ({ embedded }: { embedded: boolean }) => ({
  driver_version: DRIVER_VERSION,
  contract_version: '0.9.0',
  tools_list_schema_version: SCHEMA_VERSION,
  capability_version: CAPABILITY_VERSION,
  mcp_protocol_version: MCP_PROTOCOL_VERSION,
  embedded,
  host_bundle_id: process.env.CUA_DRIVER_HOST_BUNDLE_ID ?? '',
  pid: process.pid,
})

export const toolList = (tools: readonly object[]) => ({
  schema_version: SCHEMA_VERSION,
  capability_version: CAPABILITY_VERSION,
  tools,
})
