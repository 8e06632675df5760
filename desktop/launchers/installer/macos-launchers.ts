import { chmod, copyFile, lstat, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { launcherLink } from '../../app/links/app-links.ts'
import { succeeds } from '../../ground/steps.ts'
import type { LauncherSystem, Run } from './launcher-system.ts'
import { appKey, hostBundle, launcherBundleId } from './names.ts'

/** Names the app in its launcher. One without it is the person's own. */
const MARK = 'MarlzelkLocalApp'
const EXECUTABLE = 'launcher'
const ICON = 'AppIcon'
/** A launcher that isn't whole yet, beside its place. */
const STAGING = /^\.zelk-[0-9a-f]{16}\.staging$/

const iconIn = (bundle: string) => join(bundle, 'Contents/Resources', `${ICON}.icns`)

/** A small application for each app, which hands its link to the desktop app and ends. */
export function macosLaunchers({
  home,
  work,
  hostBundleId,
  run,
}: {
  home: string
  /** A folder that goes once an icon was used. */
  work: string
  hostBundleId: string | undefined
  run: Run
}): LauncherSystem {
  const isOf = async (path: string, id: string) =>
    idInPlist(await readFile(join(path, 'Contents/Info.plist'), 'utf8')) === id

  return {
    kind: 'bundle',
    ending: '.app',
    folder: join(home, 'Applications', 'Zelk Apps'),
    leftovers: STAGING,
    icon: { side: 1024, make: (id, png) => makeIcon(join(work, appKey(id)), png, run), inside: iconIn },
    isOf,
    async write(path, { id, name, icon }) {
      const staging = join(dirname(path), `.zelk-${appKey(id)}.staging`)
      try {
        await rm(staging, { recursive: true, force: true })
        await mkdir(staging)
        await mkdir(join(staging, 'Contents/MacOS'), { recursive: true })
        await mkdir(join(staging, 'Contents/Resources'))
        const hasIcon = icon !== undefined && (await succeeds(copyFile(icon, iconIn(staging))))
        const write = (file: string, text: string) => writeFile(join(staging, 'Contents', file), text)
        await write('Info.plist', infoPlist({ id, name, hostBundleId, hasIcon }))
        await write('PkgInfo', 'APPL????')
        await write(`MacOS/${EXECUTABLE}`, launcherScript(id, hostBundleId))
        await chmod(join(staging, 'Contents/MacOS', EXECUTABLE), 0o755)
        if (await succeeds(lstat(path))) {
          // Somebody may have taken the name meanwhile.
          if (!(await isOf(path, id).catch(() => false))) return false
          await rm(path, { recursive: true })
        }
        await rename(staging, path)
        return true
      } finally {
        await succeeds(rm(staging, { recursive: true, force: true }))
      }
    },
  }
}

/** Each side of an icon is there for plain screens and for those with twice as many points. */
const ICON_SIDES = [16, 32, 128, 256, 512]

async function makeIcon(work: string, png: Uint8Array, run: Run): Promise<string> {
  const [picture, set, icon] = [join(work, 'source.png'), join(work, 'icon.iconset'), join(work, `${ICON}.icns`)]
  await rm(work, { recursive: true, force: true })
  await mkdir(set, { recursive: true })
  await writeFile(picture, png)
  for (const side of ICON_SIDES)
    for (const [times, mark] of [
      [1, ''],
      [2, '@2x'],
    ] as const) {
      const points = String(side * times)
      const file = join(set, `icon_${side}x${side}${mark}.png`)
      await run('/usr/bin/sips', ['-z', points, points, picture, '--out', file])
    }
  await run('/usr/bin/iconutil', ['-c', 'icns', '-o', icon, set])
  await lstat(icon)
  return icon
}

const entities: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
}
const inXml = (text: string) => text.replace(/[&<>"']/g, (sign) => entities[sign] ?? sign)

function infoPlist({
  id,
  name,
  hostBundleId,
  hasIcon,
}: {
  id: string
  name: string
  hostBundleId?: string | undefined
  hasIcon: boolean
}): string {
  const entries: readonly (readonly [key: string, value: string | true])[] = [
    ['CFBundleDevelopmentRegion', 'en'],
    ['CFBundleDisplayName', name],
    ['CFBundleExecutable', EXECUTABLE],
    ...(hasIcon ? [['CFBundleIconFile', ICON] as const] : []),
    ['CFBundleIdentifier', launcherBundleId(id, hostBundleId)],
    ['CFBundleInfoDictionaryVersion', '6.0'],
    ['CFBundleName', name],
    ['CFBundlePackageType', 'APPL'],
    ['CFBundleShortVersionString', '1.0'],
    ['CFBundleVersion', '1'],
    [MARK, id],
    // It shows nothing of its own, neither in the Dock nor in the menu bar.
    ['LSUIElement', true],
    ['NSHighResolutionCapable', true],
  ]
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">',
    '<plist version="1.0">',
    '<dict>',
    ...entries.flatMap(([key, value]) => [
      `  <key>${key}</key>`,
      value === true ? '  <true/>' : `  <string>${inXml(value)}</string>`,
    ]),
    '</dict>',
    '</plist>',
    '',
  ].join('\n')
}

const idInPlist = (text: string) => new RegExp(`<key>${MARK}</key>\\s*<string>([\\w-]+)</string>`).exec(text)?.[1]

/** The host app's own id, as its bundle says. */
export const bundleIdIn = (text: string) =>
  /<key>CFBundleIdentifier<\/key>\s*<string>([A-Za-z0-9.-]+)<\/string>/.exec(text)?.[1]

/** By its id, macOS finds the desktop app wherever it lies now. */
function launcherScript(id: string, hostBundleId?: string): string {
  const quoted = (text: string) => `'${text.replaceAll("'", "'\\''")}'`
  const [host, link] = [quoted(hostBundle(hostBundleId)), quoted(launcherLink(id))]
  return `#!/bin/sh\n/usr/bin/open -b ${host} ${link} 2>/dev/null || exec /usr/bin/open ${link}\n`
}
