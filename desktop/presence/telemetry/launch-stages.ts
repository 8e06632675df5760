export const LAUNCH_STAGES = [
  'started',
  'server_spawned',
  'server_ready',
  'server_failed',
  'window_shown',
  'page_load_failed',
  'page_crashed',
] as const
type LaunchStageName = (typeof LAUNCH_STAGES)[number]

export interface LaunchStage {
  readonly name: LaunchStageName
  /** When it was reached, and how long after the launch began. */
  readonly at: number
  readonly ms: number
  readonly reason?: string | undefined
  readonly hidden?: boolean
}

/** Notes how far a launch comes. Whoever tells others of it comes later, and hears of all stages. */
export function createLaunchStages(now: () => number = Date.now) {
  const began = now()
  const reached = new Set<LaunchStageName>()
  const early: LaunchStage[] = []
  let hear = (stage: LaunchStage): void => void early.push(stage)

  return {
    /** Counts once in a launch. */
    reached(name: LaunchStageName, about: Pick<LaunchStage, 'reason' | 'hidden'> = {}) {
      if (reached.has(name)) return
      reached.add(name)
      const at = now()
      hear({ name, at, ms: Math.max(0, Math.round(at - began)), ...about })
    },
    hearAll(run: (stage: LaunchStage) => void) {
      hear = run
      early.splice(0).forEach(run)
    },
  }
}
export type LaunchStages = ReturnType<typeof createLaunchStages>
