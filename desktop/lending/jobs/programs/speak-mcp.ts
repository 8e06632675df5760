import { readLines } from '../../../ground/lines.ts'

/** What a made-up program answers to each method. Whatever throws is answered as an error. */
type Answers = Readonly<Record<string, (params: Readonly<Record<string, unknown>>) => unknown>>

/** For programs that stand in for a driver or an MCP server: answers each line of JSON that comes in. */
export function speakMcp(answers: Answers) {
  async function answer(line: string) {
    const { id, method, params } = JSON.parse(line)
    if (id === undefined || !method) return
    const said = await Promise.try(answers[method] ?? (() => ({})), params).then(
      (result) => ({ result }),
      ({ message }) => ({ error: { code: -32000, message } }),
    )
    process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...said })}\n`)
  }
  readLines(process.stdin, (line) => void answer(line))
}
