import { execFile } from 'node:child_process'

export type CommandOutput = (program: string, args: readonly string[], limitMs?: number) => Promise<string>

/** What a small program of the system prints: nothing when it fails, is missing or takes too long. */
export const commandOutput: CommandOutput = (program, args, limitMs = 2_000) =>
  new Promise((done) => {
    const limits = { timeout: limitMs, killSignal: 'SIGKILL', windowsHide: true } as const
    execFile(program, args, limits, (error, output) => done(error ? '' : output))
  })
