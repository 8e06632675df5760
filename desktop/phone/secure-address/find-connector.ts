import { existsSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

/**
 * The program that serves the secure address. An installed app takes its own alone. Whoever names a control plane of their own,
 * or runs the app from its code, may name the program too.
 */
export function findConnector({
  packaged,
  resources,
  app,
  env,
  platform = process.platform,
  arch = process.arch,
  exists = existsSync,
}: {
  readonly packaged: boolean
  /** The app's folders. */
  readonly resources: string
  readonly app: string
  readonly env: NodeJS.ProcessEnv
  readonly platform?: NodeJS.Platform
  readonly arch?: string
  readonly exists?: (path: string) => boolean
}): string | undefined {
  const name = platform === 'win32' ? 'cloudflared.exe' : 'cloudflared'
  const mayBeNamed = !packaged || env.KIV_CONTROL_PLANE_URL !== undefined
  const named = mayBeNamed && env.KIV_CLOUDFLARED_PATH?.trim()
  if (named) return isAbsolute(named) && exists(named) ? named : undefined
  const own = join(resources, 'cloudflared', name)
  const staged = join(app, 'dist-native/cloudflared', `${platform}-${arch}`, name)
  // Windows spells it as it likes.
  const [, path = ''] = Object.entries(env).find(([variable]) => variable.toLowerCase() === 'path') ?? []
  const elsewhere = path.split(delimiter).filter(isAbsolute)
  const places = packaged ? [own] : [staged, ...elsewhere.map((folder) => join(folder, name))]
  return places.find(exists)
}
