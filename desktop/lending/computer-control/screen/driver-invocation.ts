import type { CuaConnection } from '../../../pages/capabilities/driver-connection.ts'

export interface DriverInvocation {
  readonly mcpCommand: string
  readonly mcpArgs: readonly string[]
  readonly mcpEnv?: Readonly<Record<string, string>> | undefined
}

const isCommand = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** How to start the program by which a bot's call reaches the driver; nothing while none can. */
export function driverInvocation(record: CuaConnection | undefined): DriverInvocation | undefined {
  const { mcpCommand, mcpArgs, mcpEnv, status, mcp, commandEnv } = Object(record)
  if (isCommand(mcpCommand)) return Array.isArray(mcpArgs) ? { mcpCommand, mcpArgs, mcpEnv } : undefined
  const { command, args, env = commandEnv } = Object(mcp)
  if (status !== 'ready' || !isCommand(command) || !Array.isArray(args)) return undefined
  return { mcpCommand: command, mcpArgs: args, mcpEnv: env }
}
