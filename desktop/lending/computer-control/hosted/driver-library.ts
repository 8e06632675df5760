import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Place } from './driver-program.ts'

/** What the app uses of the library with which it hosts the driver. */
export interface DriverLibrary {
  readonly EmbeddedCuaDriverHost: { withOptions(options: HostOptions): DriverHost }
  /** Both on macOS alone. The first has the system ask the person. */
  requestMacOSPermissions?(): Promise<MacPermissions> | MacPermissions
  hasRequiredMacOSPermissions?(status: MacPermissions): boolean
}
export interface MacPermissions {
  readonly accessibility: boolean
  readonly screenRecording: boolean
}
export interface DriverHost {
  start(options: { signal: AbortSignal }): Promise<{ generation: unknown; socketPath: string }>
  stop(): Promise<unknown>
  waitForExit(generation: unknown): Promise<{ code?: number }>
  /** Frees what the library holds outside of JavaScript. */
  uniffiDestroy?(): void
}
export interface HostOptions {
  readonly binaryPath: string
  readonly hostBundleId: string
  readonly socketPath: string
  readonly approveCapabilityManifest: false
  readonly approveSessionPolicy: false
  readonly dangerouslyBypassApprovals: false
  readonly environment: readonly never[]
  readonly inheritStderr: true
  readonly noOverlay: false
  readonly captureStderr: false
}

/** A development run has the library where its native parts are built. */
export async function loadDriverLibrary({ platform, packaged, folder }: Place): Promise<DriverLibrary> {
  const own = packaged ? join(folder('resources'), 'cua-sdk') : join(folder('app'), 'dist-native/cua-sdk')
  const native = platform === 'win32' ? 'cua_driver_sdk.dll' : 'libcua_driver_sdk.dylib'
  if (packaged) process.env.MARLZELK_CUA_SDK_LIBRARY = join(own, 'native', native)
  return import(pathToFileURL(join(own, 'index.js')).href)
}
