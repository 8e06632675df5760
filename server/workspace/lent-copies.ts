import { hash } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../desktop/ground/json-file.ts'
import type { Clock } from '../clock.ts'

/** So long My Cloud takes for a clone. */
const CLONE_MS = 3_000

/** What one computer lends, as it says itself. */
interface LentReport {
  readonly computerId: string
  readonly folders: readonly {
    readonly id: string
    readonly name: string
    readonly write: boolean
    /** Of its copy here. */
    readonly syncId: string | null
  }[]
}
/** A bot's version of a file, until the computer has it. */
interface Staged {
  readonly id: string
  readonly path: string
  readonly sha256: string
  /** What the bot read before. */
  readonly baseSha256: string | null
}
interface Kept {
  readonly reports: { readonly [computer: string]: LentReport }
  /** By the ids of copies. */
  readonly staged: { readonly [copy: string]: readonly Staged[] }
}

/**
 * The copies of folders that computers lend, where bots work while those are away. What they change there waits beside the
 * copy: the person's files are newer than any copy.
 */
export function createLentCopies({
  home,
  dataDir,
  copyOf,
  newId,
  changed,
  clock,
}: {
  home: string
  dataDir: string
  copyOf(id: string): string
  newId(): string
  changed(id: string): void
  clock: Clock
}) {
  const list = join(home, 'lent.json')
  let kept: Kept = existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : { reports: {}, staged: {} }
  const cloning = new Set<string>()

  function keep(next: Partial<Kept>) {
    kept = { ...kept, ...next }
    replaceFile(list, JSON.stringify(kept))
  }
  const stagedIn = (copy: string) => kept.staged[copy] ?? []
  const fileOf = (change: string) => join(home, 'staged', change)

  /** Where "Plans/todo.md" lies, for a lent folder "Plans"; also "todo.md", while it is the only one. */
  function find(path: string) {
    const copies = Object.values(kept.reports).flatMap(({ folders }) => folders.filter(({ syncId }) => syncId !== null))
    const named = copies.find(({ name }) => path.startsWith(`${name}/`))
    const folder = named ?? (copies.length === 1 ? copies[0] : undefined)
    return (
      folder && {
        copy: String(folder.syncId),
        write: folder.write,
        path: path.slice(named ? named.name.length + 1 : 0),
      }
    )
  }
  function readIn(copy: string, path: string): string | undefined {
    const staged = stagedIn(copy).find((one) => one.path === path)
    const file = staged ? fileOf(staged.id) : join(copyOf(copy), path)
    return existsSync(file) ? readFileSync(file, 'utf8') : undefined
  }

  return {
    take: (report: LentReport) => keep({ reports: { ...kept.reports, [report.computerId]: report } }),
    staged: stagedIn,
    file: (copy: string, id: string) => (stagedIn(copy).some((one) => one.id === id) ? fileOf(id) : undefined),
    /** The computer has a bot's version. One that the bot changed since waits on. */
    done(copy: string, id: string, sha256: string) {
      if (!stagedIn(copy).some((one) => one.id === id && one.sha256 === sha256)) return
      keep({ staged: { ...kept.staged, [copy]: stagedIn(copy).filter((one) => one.id !== id) } })
      rmSync(fileOf(id), { force: true })
    },
    drop(copy: string) {
      for (const { id } of stagedIn(copy)) rmSync(fileOf(id), { force: true })
      const { [copy]: _, ...staged } = kept.staged
      keep({ staged })
    },

    /** What a bot reads there; nothing where no copy has it. */
    read(path: string): string | undefined {
      const found = find(path)
      return found && readIn(found.copy, found.path)
    },
    /** False where there is no such copy. */
    write(path: string, text: string): boolean {
      const found = find(path)
      if (!found) return false
      if (!found.write) throw new Error('This folder is read-only')
      const { copy, path: inside } = found
      const [before, others] = [
        stagedIn(copy).find((one) => one.path === inside),
        stagedIn(copy).filter((one) => one.path !== inside),
      ]
      const there = readIn(copy, inside)
      const baseSha256 = before ? before.baseSha256 : there === undefined ? null : hash('sha256', there)
      const change = { id: newId(), path: inside, sha256: hash('sha256', text), baseSha256 }
      mkdirSync(join(home, 'staged'), { recursive: true })
      replaceFile(fileOf(change.id), text)
      keep({ staged: { ...kept.staged, [copy]: [...others, change] } })
      if (before) rmSync(fileOf(before.id), { force: true })
      changed(copy)
      return true
    },

    isCloning: (copy: string) => cloning.has(copy),
    /** In place of the public host, repositories lie in `repositories/<owner>/<name>/`. */
    clone(copy: string, repo: string) {
      const repository = join(dataDir, 'repositories', ...repo.split('/'))
      if (!existsSync(repository)) return
      cloning.add(copy)
      clock.after(CLONE_MS, () => {
        cpSync(repository, copyOf(copy), { recursive: true, filter: (path) => !path.endsWith('/.git') })
        cloning.delete(copy)
        changed(copy)
      })
    },
  }
}
