import * as v from 'valibot'
import { anyList, isRecord, lenient, withoutMissing } from '../../ground/forms.ts'
import type { PairedDevice } from './paired-devices.ts'
import { PORTS } from './ports.ts'
import type { CompanionSettings } from './settings.ts'

/** How the phone link stands. Whatever else the companion says goes to pages as it came. */
export interface CompanionState extends Pick<CompanionSettings, 'keepAwake' | 'routes' | 'notices'> {
  /** Whether the companion runs. */
  readonly enabled: boolean
  readonly port: number
  /** Missing where a companion that runs can't say. */
  readonly devices?: readonly PairedDevice[]
  readonly connectedDeviceIds?: readonly string[]
  /** The code that is open, as the companion describes it. */
  readonly pairing: unknown
  readonly devicesUnreadable?: boolean
  /** Whether it serves connections that nobody in between can read. */
  readonly e2e?: { readonly enabled: boolean }
  readonly pid?: number
  /** Why it doesn't run, or can't be asked: a sentence for the person. */
  readonly error?: string
}

const answerForm = v.looseObject({
  port: lenient(v.number()),
  devices: lenient(
    v.pipe(
      anyList,
      v.transform((all): readonly PairedDevice[] => all.filter(isRecord)),
    ),
  ),
  connectedDeviceIds: lenient(v.array(v.string())),
  devicesUnreadable: lenient(v.boolean()),
  e2e: lenient(v.looseObject({ enabled: v.boolean() })),
  pid: lenient(v.number()),
  error: lenient(v.string()),
})

/** What is saved, under what a companion that runs says of itself. */
export const runningState = ({ keepAwake, routes, notices }: CompanionSettings, answer: unknown): CompanionState => ({
  ...{ enabled: true, keepAwake, routes, notices, port: PORTS.devices, pairing: null },
  ...withoutMissing(v.parse(answerForm, answer)),
})

export const restingState = (
  { keepAwake, routes, notices }: CompanionSettings,
  devices: readonly PairedDevice[] = [],
  error?: string,
): CompanionState => ({
  ...{ enabled: false, keepAwake, routes, notices, port: PORTS.devices },
  ...{ devices, connectedDeviceIds: [], pairing: null, ...(error && { error }) },
})
