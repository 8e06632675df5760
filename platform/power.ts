import type { On } from './events.ts'

export interface Power {
  /** Seconds since the person last touched this computer; undefined when it can't tell. */
  idle(): number | undefined
  screenLocked(): boolean
  onBattery(): boolean
  online(): boolean
  /** This computer joined or left a network. Answers how to stop listening. */
  onMove(run: () => void): () => void
  /** Keeps the computer from falling asleep until ended. Holds add up. */
  keepAwake(reason: string): AwakeHold
  /** Work that comes before each sleep, which waits some seconds for it. Answers how to end that. */
  beforeSleep(reason: string, work: () => Promise<unknown>): () => void
  readonly on: On<Record<'suspend' | 'resume' | 'lock' | 'unlock' | 'mains' | 'battery', undefined>>
}

export interface AwakeHold {
  /** False when the system didn't grant it. */
  held(): Promise<boolean>
  end(): void
}
