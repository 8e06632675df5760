import { jsonFile, replaceFile } from '../../ground/json-file.ts'
import { CONNECTED_APPS_KEY, fitsEnvironment, WORKSPACE_CREDENTIALS } from '../../ground/provider-keys.ts'
import type { CredentialDocument } from './secure-credential-state.ts'

interface Needs {
  /** The server's settings, in which keys may stand in plain text. */
  readonly configPath: string
  readonly credentials: CredentialDocument
  /** Encrypts. A key leaves the settings only once this has settled. */
  readonly save: (document: CredentialDocument) => Promise<void>
  readonly log: (line: string) => void
}

/** Moves provider keys into the credential document. Answers the document that the launch goes on with; never fails. */
export async function migrateWorkspaceConfigFile({ configPath, credentials, save, log }: Needs) {
  let document = credentials
  try {
    const moved = migrateWorkspaceCredentials(readConfig(configPath), credentials)
    if (moved.credentialsChanged) await save(moved.credentials)
    document = moved.credentials
    if (moved.configChanged) writeConfig(configPath, moved.config)
  } catch (error) {
    log(`credential migration failed: ${(error as Error).message}`)
  }
  return document
}

/** A key in the settings was written there later than the stored one, so it wins. A blank one says nothing. */
function migrateWorkspaceCredentials(config: unknown, credentials: CredentialDocument) {
  const next = { config: structuredClone(config), credentials: { ...credentials } }
  let configChanged = false
  let credentialsChanged = false
  for (const { name, section, field } of WORKSPACE_CREDENTIALS) {
    const fields = recordIn(next.config, section)
    const value = fields && Object.hasOwn(fields, field) ? fields[field] : undefined
    if (!fields || typeof value !== 'string' || !fitsEnvironment(value.trim())) continue
    const key = value.trim()
    if (key && key !== next.credentials[name]) {
      next.credentials[name] = key
      credentialsChanged = true
    }
    delete fields[field]
    configChanged = true
  }
  return { ...next, configChanged, credentialsChanged }
}

/**
 * Moves the person's key for connected apps. Here a stored key wins, and the field stays, blank. `key` and `url` are of
 * former versions; nothing reads them, but they may hold a secret.
 */
export async function secureComposioConfig({ configPath, credentials, save, log }: Needs) {
  const { name, section, field } = CONNECTED_APPS_KEY
  const document = { ...credentials }
  try {
    const config = readConfig(configPath)
    const fields = recordIn(config, section)
    if (!fields) return document
    const value = fields[field]
    const key = typeof value === 'string' && fitsEnvironment(value) ? value.trim() : ''
    if (key && !document[name]) {
      document[name] = key
      await save(document)
    }
    if (!key && !('key' in fields) && !('url' in fields)) return document
    if (key) fields[field] = ''
    delete fields.key
    delete fields.url
    writeConfig(configPath, config)
  } catch (error) {
    log(`credential migration failed: ${(error as Error).message}`)
  }
  return document
}

function readConfig(path: string): unknown {
  try {
    return jsonFile(path).read()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    // The parser's own words quote the file, keys included.
    throw error instanceof SyntaxError ? new Error('config.json is not valid JSON') : error
  }
}

const writeConfig = (path: string, config: unknown) => replaceFile(path, JSON.stringify(config, null, 2))

function recordIn(parent: unknown, name: string): Record<string, unknown> | undefined {
  if (typeof parent !== 'object' || parent === null || !Object.hasOwn(parent, name)) return undefined
  const value = (parent as Record<string, unknown>)[name]
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : undefined
}
