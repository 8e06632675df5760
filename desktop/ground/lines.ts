import type { Readable } from 'node:stream'

const LINE_FEED = 0x0a

/**
 * Only line feeds end a line: JSON may hold as they are all others that end one elsewhere. `counted` hears of each piece
 * before its lines are read.
 */
export function readLines(from: Readable, hear: (line: string) => void, counted = (_size: number) => {}) {
  let begun: Buffer[] = []
  from.on('data', (piece: Buffer) => {
    counted(piece.length)
    let start = 0
    for (let end = piece.indexOf(LINE_FEED); end >= 0; end = piece.indexOf(LINE_FEED, start)) {
      hear(Buffer.concat([...begun, piece.subarray(start, end)]).toString())
      begun = []
      start = end + 1
    }
    begun.push(piece.subarray(start))
  })
}
