import type { On } from './events.ts'

export interface Power {
  /** Seconds since the person last touched this computer; undefined when it can't tell. */
  idle(): number | undefined
  screenLocked(): boolean
  /** Counts as "no" until `supplyKnown` settles. */
  onBattery(): boolean
  supplyKnown(): Promise<unknown>
  online(): boolean
  /** This computer joined or left a network. Answers how to stop listening. */
  onMove(run: () => void): () => void
  /**
   * Keeps the computer from falling asleep until ended; its display may go dark. Holds add up. `lost` is told when one
   * that was granted is over by itself.
   */
  keepAwake(reason: string, lost?: () => void): AwakeHold
  /** Work that comes before each sleep, which waits some seconds for it. Answers how to end that. */
  beforeSleep(reason: string, work: () => Promise<unknown>): () => void
  readonly on: On<Record<'suspend' | 'resume' | 'lock' | 'unlock' | 'mains' | 'battery', undefined>>
}

export interface AwakeHold {
  /** False when the system didn't grant it. */
  held(): Promise<boolean>
  end(): void
}
