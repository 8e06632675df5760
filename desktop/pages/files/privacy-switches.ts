import * as v from 'valibot'

const group = v.optional(v.fallback(v.looseObject({}), {}), {})
const settingsForm = v.object({ privacy: group, onboarding: group })

type Environment = Readonly<Record<string, string | undefined>>

const word = (value: string | undefined) => (value ?? '').trim().toLowerCase()
const isOff = (value: string | undefined) => ['0', 'false', 'off', 'no'].includes(word(value))
const isOn = (value: string | undefined) => ['1', 'true', 'on', 'yes'].includes(word(value))

/** The computer's owner wants nothing sent about the person, whatever the settings say. */
const offTheGridForced = (env: Environment = process.env) => isOn(env.KIV_OFF_THE_GRID)

export const usageDataForced = (env: Environment = process.env) =>
  isOff(env.KIV_TELEMETRY) || (word(env.DO_NOT_TRACK) !== '' && !isOff(env.DO_NOT_TRACK))

const dailyCheckinForced = (env: Environment = process.env) => isOff(env.KIV_DAILY_CHECKIN)

/** Runs that tell the makers nothing, whatever the person chose. */
export const isSilenced = ({ packaged, env }: { packaged: boolean; env: Environment }) =>
  !packaged || env.KIV_SMOKE_TEST === '1' || Boolean(env.CI)

export interface DesktopPrivacy {
  readonly usageData: boolean
  readonly dailyCheckin: boolean
  /** The person has been asked about usage data. */
  readonly onboarded: boolean
}

/**
 * What this desktop may send, by the same rules by which the server reads these settings. Read anew at each call. Nothing
 * where they can't be read: whoever forbade it there would be overheard.
 */
export function desktopPrivacy(readConfig: () => unknown, env: Environment = process.env): DesktopPrivacy | undefined {
  const settings = readSettings(readConfig)
  if (!settings) return undefined
  const { privacy, onboarding } = settings
  const offTheGrid = offTheGridForced(env) || privacy.offTheGrid === true
  const { completedAt } = onboarding
  return {
    usageData: !offTheGrid && !usageDataForced(env) && privacy.usageData !== false,
    dailyCheckin: !offTheGrid && !dailyCheckinForced(env) && privacy.dailyCheckin !== false,
    onboarded: typeof completedAt === 'string' && completedAt.trim() !== '',
  }
}

/** Before the first change, there is no such file. */
function readSettings(readConfig: () => unknown): v.InferOutput<typeof settingsForm> | undefined {
  try {
    return v.parse(settingsForm, readConfig())
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? { privacy: {}, onboarding: {} } : undefined
  }
}
