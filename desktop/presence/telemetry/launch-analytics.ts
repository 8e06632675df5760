import { randomUUID } from 'node:crypto'
import { type DesktopPrivacy, usageDataForced } from '../../pages/files/privacy-switches.ts'
import { type SendEvent, systemName } from './collector.ts'
import type { LaunchStage } from './launch-stages.ts'

/**
 * Since this version, pages hand over a "no" that only they knew of. After an older one, it may still be hidden, so that
 * silence is no "yes".
 */
const KNOWS_EVERY_NO = [0, 1, 113]

interface Needs {
  readonly send: SendEvent
  readonly env: NodeJS.ProcessEnv
  /** What the person chose; null until they did. */
  readonly choice: () => boolean | null
  /** Of the workspace in use; nothing while its settings can't be read. */
  readonly privacy: () => DesktopPrivacy | undefined
  /** Made on first use. */
  readonly analyticsId: () => string | null
  /** The version that ran last; none at the first launch. */
  readonly lastVersion: string | undefined
  readonly version: string
  readonly platform?: NodeJS.Platform
}

/** Tells the makers how far each launch comes, and nothing about the person. */
export function createLaunchAnalytics(needs: Needs) {
  const { send, env, choice, privacy, analyticsId, lastVersion, version, platform } = needs
  const launchId = randomUUID()
  let held: LaunchStage[] = []

  function verdict(): 'send' | 'hold' | 'drop' {
    const chosen = choice()
    if (usageDataForced(env) || chosen === false) return 'drop'
    const switches = privacy()
    if (!switches) return 'hold'
    if (!switches.usageData) return 'drop'
    if (chosen) return 'send'
    // They are about to be asked.
    if (!switches.onboarded) return 'hold'
    return lastVersion === undefined || isAtLeast(lastVersion, KNOWS_EVERY_NO) ? 'send' : 'drop'
  }

  function tell({ name: stage, at, ms, reason, hidden }: LaunchStage) {
    const id = analyticsId()
    if (!id) return
    void send({
      event: 'desktop_launch',
      id,
      at,
      properties: {
        stage,
        ms,
        first_launch: lastVersion === undefined,
        updated: lastVersion !== undefined && lastVersion !== version,
        ...(hidden !== undefined && { hidden }),
        ...(reason !== undefined && { reason }),
        telemetry: 'launch',
        launch_id: launchId,
        app_version: version,
        platform: 'desktop',
        surface: 'main',
        $os: systemName(platform),
      },
    })
  }

  return {
    /** What is dropped now is never told later. */
    stage(stage: LaunchStage) {
      const now = verdict()
      if (now === 'hold') held.push(stage)
      else if (now === 'send') tell(stage)
    },
    /** The person has chosen: what waited for that goes, or is gone for good. */
    chosen() {
      const now = verdict()
      if (now === 'hold') return
      if (now === 'send') held.forEach(tell)
      held = []
    },
  }
}

function isAtLeast(version: string, least: readonly number[]): boolean {
  const numbers = /^(\d+)\.(\d+)\.(\d+)/.exec(version)?.slice(1).map(Number)
  if (!numbers) return false
  const at = numbers.findIndex((number, place) => number !== least[place])
  return at < 0 || Number(numbers[at]) > Number(least[at])
}
