import { spawn } from 'node:child_process'
import * as v from 'valibot'
import { readLines } from '../../desktop/ground/lines.ts'

export type Driver = Awaited<ReturnType<typeof openDriver>>

interface DriverCommand {
  readonly command: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
}

const PROTOCOL = '2025-06-18'
const replyForm = v.pipe(
  v.string(),
  v.parseJson(),
  v.object({
    id: v.number(),
    result: v.optional(v.record(v.string(), v.unknown())),
    error: v.optional(v.object({ message: v.string() })),
  }),
)
const resultForm = v.object({
  content: v.array(v.looseObject({ text: v.optional(v.string()) })),
  structuredContent: v.optional(v.record(v.string(), v.unknown())),
  isError: v.optional(v.boolean()),
})

/** Starts the program that speaks for the driver, for a bot's turn. What the driver refuses is thrown in its own words. */
export async function openDriver({ command, args, env }: DriverCommand) {
  // The keys that this server was given are none of its business.
  const child = spawn(command, args, { env: { PATH: process.env.PATH, ...env }, stdio: ['pipe', 'pipe', 'ignore'] })
  const owed = new Map<number, PromiseWithResolvers<unknown>>()
  let count = 0
  const close = () => void child.stdin.end()
  const gone = () => {
    for (const { reject } of owed.values()) reject(new Error('Computer control ended on this computer.'))
    owed.clear()
  }
  child.stdin.on('error', () => {})
  child.on('error', gone)
  child.on('exit', gone)
  readLines(child.stdout, (line) => {
    const read = v.safeParse(replyForm, line)
    if (!read.success) return // News that nobody asked for.
    const { id, result, error } = read.output
    const { resolve, reject } = owed.get(id) ?? {}
    owed.delete(id)
    if (error) reject?.(new Error(error.message))
    else resolve?.(result)
  })

  function ask(method: string, params: object): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>()
    const id = ++count
    owed.set(id, answer)
    child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`)
    return answer.promise
  }

  await ask('initialize', {
    protocolVersion: PROTOCOL,
    capabilities: {},
    clientInfo: { name: 'marlzelk', version: '1' },
  })
  return {
    async call(name: string, asked: object) {
      const {
        content,
        structuredContent = {},
        isError,
      } = v.parse(resultForm, await ask('tools/call', { name, arguments: asked }))
      if (isError) throw new Error(content.map(({ text }) => text).join(' '))
      return structuredContent
    },
    close,
  }
}
