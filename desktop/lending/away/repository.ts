import { fstatSync } from 'node:fs'
import type { Repository } from '../../files-sync/lent-copies/lent-report.ts'
import { walk } from '../jobs/boundary/walk.ts'
import { openSharedFile } from '../jobs/files/shared-file.ts'

const MOST_BYTES = 2 ** 20
const HOST = /^(?:https:\/\/(?:[^@/\s]+@)?github\.com\/|ssh:\/\/git@github\.com(?::22)?\/|git@github\.com:)/i
const REPO = /^(?!\.\.?\/)[\w.-]{1,100}\/(?!\.\.?$)[\w.-]{1,100}$/
const COMMIT = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/
const BRANCH = /^[\w./-]{1,200}$/
const ORIGIN = /^\[remote\s+"origin"\]$/i

/** "owner/name" for an address of the public host. A name or a token in the address stays here. */
export function githubRepo(address: string | undefined = ''): string | undefined {
  const url = address.trim()
  const host = HOST.exec(url)?.[0]
  if (host === undefined) return undefined
  const repo = url
    .slice(host.length)
    .replace(/\/$/, '')
    .replace(/\.git$/, '')
  return REPO.test(repo) ? repo : undefined
}

/** The address of the remote "origin" in git's settings of a repository. */
export function originUrl(config: string): string | undefined {
  let isOrigin = false
  for (const line of config.split(/\r?\n/).map((one) => one.trim())) {
    if (line.startsWith('[')) isOrigin = ORIGIN.test(line)
    const url = isOrigin ? /^url\s*=\s*(.+)$/i.exec(line)?.[1] : undefined
    if (url !== undefined) return url.replace(/^"(.*)"$/, '$1')
  }
  return undefined
}

/**
 * Where a folder's repository comes from, read from git's own files: nothing runs there. No link is followed, since what
 * stands in these files goes to My Cloud, and a key can look like a commit.
 */
export async function repositoryIn(folder: string): Promise<Repository | undefined> {
  const repo = githubRepo(originUrl(read('config') ?? ''))
  const head = read('HEAD')?.trim()
  if (repo === undefined || head === undefined) return undefined
  const branch = /^ref:\s*refs\/heads\/(\S+)$/.exec(head)?.[1]
  if (branch === undefined) return { repo, branch: null, head: commitIn(head) }
  const isPlain = BRANCH.test(branch) && branch.split('/').every((part) => !['', '.', '..'].includes(part))
  if (!isPlain) return { repo, branch: null, head: null }
  const ref = `refs/heads/${branch}`
  return { repo, branch, head: commitIn(read(ref)?.trim()) ?? packed(ref) }

  function packed(ref: string): string | null {
    const lines = (read('packed-refs') ?? '').split('\n').map((line) => line.trim().split(' '))
    return lines.find(([commit, name]) => name === ref && commitIn(commit) !== null)?.[0] ?? null
  }

  /** Nothing of what can't be read, or is no ordinary file. */
  function read(name: string): string | undefined {
    try {
      using file = openSharedFile(() => walk({ path: folder }, `.git/${name}`), 'read')
      return fstatSync(file.fd).size <= MOST_BYTES ? file.read().toString() : undefined
    } catch {
      return undefined
    }
  }
}

const commitIn = (text = '') => (COMMIT.test(text) ? text : null)
