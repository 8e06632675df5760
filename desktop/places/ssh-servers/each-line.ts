import type { Readable } from 'node:stream'

/** Reads a program's output line by line, the last one also where it isn't ended. */
export function eachLine(output: Readable | null, run: (line: string) => void) {
  let rest = ''
  output?.setEncoding('utf8')
  output?.on('data', (text: string) => {
    const lines = (rest + text).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) run(line.replace(/\r$/, ''))
  })
  output?.once('end', () => {
    if (rest) run(rest.replace(/\r$/, ''))
  })
}
