import type { Desk } from '../../../platform/desk.ts'

const SECTION = 'x-apple.systempreferences:com.apple.preference.security'
const PANES = new Map<unknown, string>([
  ['mic', 'Privacy_Microphone'],
  ['screen', 'Privacy_ScreenCapture'],
  ['speech', 'Privacy_SpeechRecognition'],
  ['accessibility', 'Privacy_Accessibility'],
])

/** What a system answers that keeps a permission of its own for the microphone, as macOS does. */
export interface MicrophoneAccess {
  status(): string
  ask(): Promise<boolean>
}

/** Lets the system ask the person. False also where it never asks. */
export const askForMicrophone = async (access: MicrophoneAccess | undefined) =>
  (await access?.ask().catch(() => false)) ?? false

export function microphoneStatus(access: MicrophoneAccess | undefined): string {
  if (!access) return 'unsupported'
  try {
    return access.status()
  } catch {
    return 'unknown'
  }
}

/** Opens the place where a refused permission can still be granted: macOS never asks twice. False where there is none. */
export async function openPrivacySettings(
  pane: unknown,
  { available, openLink }: { readonly available: boolean; readonly openLink: Desk['openLink'] },
): Promise<false | undefined> {
  if (!available) return false
  await openLink(`${SECTION}?${PANES.get(pane) ?? 'Privacy'}`)
}
