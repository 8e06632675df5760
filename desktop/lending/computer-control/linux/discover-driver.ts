import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { driverPackageVersion, SYSTEM_PROGRAMS, type SystemPrograms } from './hyprland.ts'
import { sanitizePath } from './session-environment.ts'
import { type FoundDriver, type Refusal, refuse } from './validate-driver.ts'

export type DriverSource = 'environment' | 'bundled' | 'user-local' | 'path' | 'system-package'
export type Discovered = FoundDriver & { readonly source: DriverSource; readonly packageVersion?: string }
type Validate = (candidate: string) => FoundDriver | Refusal

/**
 * The driver that may run. Where the person or the app names one, that one counts, good or bad: whoever could spoil it could
 * otherwise choose what runs in its place. Only of those on the search path may another one follow.
 */
export function discoverDriver({
  env,
  home,
  bundled,
  validate,
}: {
  env: NodeJS.ProcessEnv
  home: string
  /** The one that comes with the app. */
  bundled?: string | undefined
  validate: Validate
}): Discovered | Refusal {
  const ask = (candidate: string, source: DriverSource): Discovered | Refusal => {
    const found = validate(candidate)
    return found.status === 'found' ? { ...found, source } : found
  }
  if (env.CUA_DRIVER_PATH) return ask(env.CUA_DRIVER_PATH, 'environment')
  if (bundled) return ask(bundled, 'bundled')
  const own = join(home, '.local/bin/cua-driver')
  if (existsSync(own)) return ask(own, 'user-local')

  let refusal: Refusal | undefined
  for (const folder of sanitizePath(env.PATH).split(':').filter(Boolean)) {
    const candidate = join(folder, 'cua-driver')
    if (!existsSync(candidate)) continue
    const found = ask(candidate, 'path')
    if (found.status === 'found') return found
    refusal ??= found
  }
  return refusal ?? refuse('nowhere')
}

/** The one that the system's own package brought. It fits the compositor's plugin, which came with it. */
export async function discoverSystemDriver({
  validate,
  programs = SYSTEM_PROGRAMS,
}: {
  validate: Validate
  programs?: SystemPrograms
}): Promise<Discovered | Refusal> {
  const { driver } = programs
  if (!existsSync(driver)) return refuse('systemMissing')
  if (statSync(driver).uid !== 0) return refuse('systemOwner')
  const found = validate(driver)
  if (found.status !== 'found') return refuse('systemPath')
  const packageVersion = await driverPackageVersion(driver, programs)
  // A link counts only into the same package.
  const isWhole = found.path === driver || (await driverPackageVersion(found.path, programs)) === packageVersion
  return packageVersion && isWhole ? { ...found, source: 'system-package', packageVersion } : refuse('systemPackage')
}
