import { randomUUID } from 'node:crypto'
import { chmodSync, lstatSync, mkdtempSync, realpathSync, rmdirSync, unlinkSync } from 'node:fs'
import { type RequestOptions, request } from 'node:http'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { isOurs } from '../../ground/temporary-folder.ts'

// Loads hardly more than Node.js: the program that guards the secure address uses it too.

/**
 * Where the companion answers to this app's own programs alone. What comes by the secure address reaches it here, and never at
 * the port for the network at home.
 */
interface PrivateOrigin {
  readonly socketPath: string
  /** Holds the socket, and nobody else may look into it. Windows has no need of one. */
  readonly folder: string | undefined
}

/** The same, as one running companion serves it. */
export interface OriginTarget {
  readonly pid: number
  readonly socketPath: string
}

const FOLDER = 'kiv-companion-origin-'
const SOCKET = 'origin.sock'
const PIPE = /^\\\\\.\\pipe\\marlzelk-companion-origin-[1-9]\d*-[\da-f-]{36}$/i
/** No system takes longer paths for a socket. The temporary folder has short ones. */
const PATH_MAX_BYTES = 96
const HEALTH_MS = 1_000
const HEALTH_MAX_BYTES = 4_096

export function isOriginTarget(target: unknown, platform: NodeJS.Platform = process.platform): target is OriginTarget {
  const { pid, socketPath } = { ...(target as Partial<OriginTarget> | undefined) }
  if (!Number.isSafeInteger(pid) || Number(pid) <= 0 || typeof socketPath !== 'string') return false
  if (platform === 'win32') return PIPE.test(socketPath)
  const folder = basename(dirname(socketPath))
  return isAbsolute(socketPath) && basename(socketPath) === SOCKET && folder.startsWith(FOLDER)
}

/** Makes a place for the socket of one start of the companion. */
export function makePrivateOrigin({
  platform = process.platform,
  temporary,
}: {
  platform?: NodeJS.Platform
  temporary?: string
} = {}): PrivateOrigin {
  if (platform === 'win32') {
    const name = `marlzelk-companion-origin-${process.pid}-${randomUUID()}`
    return { socketPath: `\\\\.\\pipe\\${name}`, folder: undefined }
  }
  const folder = mkdtempSync(join(temporary ?? realpathSync('/tmp'), FOLDER))
  try {
    chmodSync(folder, 0o700)
    if (!isOurs(lstatSync(folder))) throw new Error('The companion origin directory is unsafe')
    const socketPath = join(folder, SOCKET)
    if (Buffer.byteLength(socketPath) > PATH_MAX_BYTES) throw new Error('The companion origin socket path is too long')
    return { socketPath, folder }
  } catch (error) {
    quietly(() => rmdirSync(folder))
    throw error
  }
}

/** Removes the socket and its folder, and nothing that is anybody else's. */
export function removePrivateOrigin({ socketPath, folder }: PrivateOrigin) {
  if (!folder || !basename(folder).startsWith(FOLDER) || socketPath !== join(folder, SOCKET)) return
  quietly(() => {
    if (!isOurs(lstatSync(folder))) return
    if (lstatSync(socketPath, { throwIfNoEntry: false })?.isSocket()) unlinkSync(socketPath)
    rmdirSync(folder)
  })
}

/** Whether this app's companion answers there. Settles soon, whatever comes. */
export function originAnswers(
  socketPath: string,
  { silenceMs = HEALTH_MS }: { silenceMs?: number } = {},
): Promise<boolean> {
  return new Promise((done) => {
    const wanted: RequestOptions = {
      socketPath,
      path: '/api/health',
      headers: { accept: 'application/json' },
      timeout: silenceMs,
    }
    const asking = request(wanted, (answer) => {
      let text = ''
      const isSmall = () => Buffer.byteLength(text) <= HEALTH_MAX_BYTES
      answer.setEncoding('utf8').on('data', (part) => {
        text += part
        if (!isSmall()) asking.destroy()
      })
      answer.on('end', () => done(answer.statusCode === 200 && isSmall() && isOurApp(text)))
      answer.on('error', () => done(false))
    })
    asking.on('timeout', () => asking.destroy())
    asking.on('error', () => done(false))
    asking.on('close', () => done(false))
    asking.end()
  })
}

function isOurApp(text: string): boolean {
  try {
    return JSON.parse(text)?.app === 'marlzelk'
  } catch {
    return false
  }
}

function quietly(run: () => void) {
  try {
    run()
  } catch {
    // Somebody else's, gone already, or not empty: it stays as it is.
  }
}
