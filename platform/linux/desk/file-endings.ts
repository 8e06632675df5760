import { readFile } from 'node:fs/promises'

/** The desktop's own list of which names belong to which kind of file, a line such as "50:image/png:*.png" each. */
const kinds = '/usr/share/mime/globs2'
/** More than any page lists in earnest. The whole app would stand still over millions. */
const longest = 10_000

/**
 * What a page's field accepts, such as "image/*, .csv", as endings of names. None stands for any file, also where the
 * desktop doesn't know the kinds.
 */
export async function endingsOf(accept: string, list = kinds): Promise<readonly string[]> {
  if (accept.length > longest) return []
  const wanted = accept
    .toLowerCase()
    .split(',')
    .flatMap((one) => one.trim() || [])
  const types = wanted.filter((one) => one.includes('/'))
  const endings = wanted.filter((one) => one.startsWith('.'))
  if (!types.length) return endings
  const known = (await readFile(list, 'utf8').catch(() => '')).split('\n').map((line) => line.split(':'))
  const found = types.map((type) =>
    known.flatMap(([, name = '', pattern = '']) =>
      /^\*\.[^*?[]+$/.test(pattern) && (name === type || (type.endsWith('/*') && name.startsWith(type.slice(0, -1))))
        ? pattern.slice(1).toLowerCase()
        : [],
    ),
  )
  return found.every((some) => some.length) ? [...new Set([...endings, ...found.flat()])] : []
}
