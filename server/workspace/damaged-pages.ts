import { closeSync, openSync, readSync } from 'node:fs'

type Field = string | number | undefined

/** The bytes of SQLite's whole numbers, by their type. */
const NUMBERS = [0, 1, 2, 3, 4, 6]
const HEAD = { leaf: 10, inner: 2 }
/** SQLite's usual size of a page, which all our files have. */
export const PAGE = 4096
/** The version of a file whose first page was damaged. It no longer says which pages are unused. */
export const LISTS_LOST = 1

/**
 * The rows that lie on a database's pages, also where a damaged page has cut off the way to them. It reads those of
 * tables without row ids, as SQLite's file format has them.
 */
export function* rowsOnPages(file: string): Generator<readonly Field[]> {
  const opened = openSync(file, 'r')
  try {
    const head = Buffer.alloc(100)
    readSync(opened, head)
    const size = head.readUInt16BE(16) === 1 ? 65_536 : head.readUInt16BE(16)
    const pageAt = (number: number) => {
      const page = Buffer.alloc(size)
      try {
        return readSync(opened, page, 0, size, (number - 1) * size) === size ? page : undefined
      } catch (error) {
        // The disk can't read it any more: it is as good as empty, and others come after it.
        if ((error as NodeJS.ErrnoException).code === 'EIO') return page.fill(0)
        throw error
      }
    }
    const unused = unusedPages(pageAt)
    // The first page has no rows of ours.
    for (let number = 2, page = pageAt(number); page; number += 1, page = pageAt(number)) {
      const isInner = page[0] === HEAD.inner
      if ((!isInner && page[0] !== HEAD.leaf) || unused.has(number)) continue
      const cells = page.readUInt16BE(3)
      for (let cell = 0; cell < cells; cell += 1) {
        try {
          const at = page.readUInt16BE((isInner ? 12 : 8) + cell * 2)
          yield fieldsOf(contentAt(page, isInner ? at + 4 : at, pageAt))
        } catch (error) {
          // What is damaged leads past its page's end.
          if (!(error instanceof RangeError)) throw error
        }
      }
    }
  } finally {
    closeSync(opened)
  }
}

type PageAt = (number: number) => Buffer | undefined

/**
 * These still hold what was deleted. Lists name them, which begin with the next list's page and how many it names: rows and
 * texts don't. The first page, which says where they are, may be damaged.
 */
function unusedPages(pageAt: PageAt): ReadonlySet<number> {
  const unused = new Set<number>()
  for (let number = 2, page = pageAt(number); page; number += 1, page = pageAt(number)) {
    const count = page.readUInt32BE(4)
    if (page.readUInt32BE(0) >= 2 ** 24 || count > page.length / 4 - 2) continue
    unused.add(number)
    for (let at = 8; at < 8 + count * 4; at += 4) unused.add(page.readUInt32BE(at))
  }
  return unused
}

/** A long row goes on on pages of its own. */
function contentAt(page: Buffer, at: number, pageAt: PageAt): Buffer {
  const [length, start] = numberAt(page, at)
  const most = Math.floor(((page.length - 12) * 64) / 255) - 23
  const least = Math.floor(((page.length - 12) * 32) / 255) - 23
  const rest = least + ((length - least) % (page.length - 4))
  const here = length <= most ? length : rest <= most ? rest : least
  const parts = [page.subarray(start, start + here)]
  let next = here < length ? page.readUInt32BE(start + here) : 0
  for (let left = length - here; left > 0; left -= page.length - 4) {
    const more = next ? pageAt(next) : undefined
    if (!more) throw new RangeError('the row breaks off')
    parts.push(more.subarray(4, 4 + left))
    next = more.readUInt32BE(0)
  }
  return Buffer.concat(parts)
}

function fieldsOf(row: Buffer): readonly Field[] {
  const [end, start] = numberAt(row, 0)
  const fields: Field[] = []
  for (let at = start, from = end; at < end; ) {
    const [type, next] = numberAt(row, at)
    const length = type >= 12 ? Math.floor((type - 12) / 2) : (NUMBERS[type] ?? 8)
    if (type >= 13 && type % 2) fields.push(row.toString('utf8', from, from + length))
    else if (type === 8 || type === 9) fields.push(type - 8)
    else fields.push(type > 0 && type < 6 ? row.readIntBE(from, length) : undefined)
    from += type === 8 || type === 9 ? 0 : length
    at = next
  }
  return fields
}

/** Seven bits to a byte, the highest first. Answers where it ends as well. */
function numberAt(bytes: Buffer, at: number): readonly [value: number, end: number] {
  let value = 0
  for (let end = at; end < at + 8; end += 1) {
    const byte = bytes.readUInt8(end)
    value = value * 128 + (byte & 127)
    if (byte < 128) return [value, end + 1]
  }
  throw new RangeError('no number is that long')
}
