const LINE_FEED = 10

/** Cuts a program's output into lines. A piece of it can end within a letter, so the bytes are cut before they are read. */
export function createHelperLines(heard: (line: string) => void) {
  let rest: Buffer = Buffer.alloc(0)

  const tell = (bytes: Buffer) => {
    const line = bytes.toString().trim()
    if (line) heard(line)
  }
  return {
    take(bytes: Buffer) {
      rest = Buffer.concat([rest, bytes])
      for (let end = rest.indexOf(LINE_FEED); end >= 0; end = rest.indexOf(LINE_FEED)) {
        tell(rest.subarray(0, end))
        rest = rest.subarray(end + 1)
      }
    },
    /** The output is over, and its last line may have no end. */
    end: () => tell(rest),
  }
}
