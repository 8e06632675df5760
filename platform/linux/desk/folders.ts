import { spawn } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { endGroup } from '../processes.ts'

interface Entry {
  readonly name: string
  readonly folder: boolean
}

/** Made when the first list is sorted: it takes some milliseconds. */
let byName: Intl.Collator['compare'] | undefined

/** Milliseconds in which a disk wakes up, and how long the others have once one has answered. */
const patience = 30_000
const others = 1_000
/** In one folder. Each can take a process of its own, and the others count as files. */
const mostLinks = 1_000

/** What lies in a folder, folders first. Fails when it can't be read. */
export async function listFolder(path: string, shows: (entry: Entry) => boolean): Promise<Entry[]> {
  if (!(await ask('ls -f -- "$1" > /dev/null', path)).yes) throw new Error(`${path} can't be read`)
  const found = await readdir(path, { withFileTypes: true })
  const links = found.filter((entry) => entry.isSymbolicLink()).map(({ name }) => join(path, name))
  const folders = await foldersAmong(links.slice(0, mostLinks))
  const entries = found.map((entry) => ({
    name: entry.name,
    folder: entry.isDirectory() || folders.has(join(path, entry.name)),
  }))
  byName ??= new Intl.Collator(undefined, { numeric: true }).compare
  const compare = byName
  return entries.filter(shows).sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name))
}

/** Those of these paths that lead to a folder. */
export async function foldersAmong(paths: readonly string[]): Promise<ReadonlySet<string>> {
  if (!paths.length) return new Set()
  const look = `[ -d "$each" ] && printf '%s\\0' "$each" || printf '\\0'`
  // The first one always answers.
  const found = (await ask(`for each; do ${look}; done`, '/', ...paths)).said.split('\0')
  // One that doesn't answer holds up those after it.
  const left = paths.slice(found.length - 2)
  if (left.length) found.push(...(await ask(`for each; do { ${look}; } & done; wait`, '/', ...left)).said.split('\0'))
  return new Set(found)
}

export const isFolder = async (path: string) => (await ask('[ -d "$1" ]', path)).yes
export const isFile = async (path: string) => (await ask('[ -f "$1" ]', path)).yes
export const isThere = async (path: string) => (await ask('[ -e "$1" ]', path)).yes
/** Whether files can be made in it. */
export const isWritable = async (folder: string) => (await ask('[ -w "$1" ] && [ -x "$1" ]', folder)).yes

/** The path itself when it is a folder, or the nearest one above it. */
export async function nearestFolder(path: string): Promise<string> {
  const above = [path]
  for (let at = path; at !== dirname(at); at = dirname(at)) above.push(dirname(at))
  const folders = await foldersAmong(above)
  return above.find((one) => folders.has(one)) ?? '/'
}

/**
 * Asks a shell, and gives up on it: a network disk that is away never answers. Asked by the app itself, it would keep one
 * of its few threads for good, until no file is written any more and the app can't end.
 */
function ask(script: string, ...paths: string[]) {
  const answer = new Promise<{ yes: boolean; said: string }>((settle) => {
    const shell = spawn('sh', ['-c', script, 'sh', ...paths], { stdio: ['ignore', 'pipe', 'ignore'], detached: true })
    let said = ''
    const end = (yes: boolean) => {
      clearTimeout(late)
      settle({ yes, said })
    }
    const giveUp = () => {
      endGroup(shell.pid)
      end(false)
    }
    let late = setTimeout(giveUp, patience)
    shell.stdout.setEncoding('utf8').on('data', (text) => {
      said += text
      clearTimeout(late)
      late = setTimeout(giveUp, others)
    })
    shell.on('error', () => end(false))
    shell.on('close', (code) => end(code === 0))
  })
  // No program can be given such paths, whose names are too long or no names at all.
  return answer.catch(() => ({ yes: false, said: '' }))
}

/** Disks and sticks that the person has plugged in, by the folders where desktops put them. */
export async function mountedVolumes(): Promise<{ name: string; path: string }[]> {
  const table = await readFile('/proc/self/mountinfo', 'utf8').catch(() => '')
  const spelled = (path: string) => path.replace(/\\([0-7]{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)))
  return table
    .split('\n')
    .map((line) => spelled(line.split(' ')[4] ?? ''))
    .filter((path) => /^(\/run)?\/media\/.|^\/mnt\/./.test(path))
    .map((path) => ({ name: basename(path), path }))
}
