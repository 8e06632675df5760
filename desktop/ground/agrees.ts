import type { Desk, Question } from '../../platform/desk.ts'
import type { AppWindow } from '../../platform/windows.ts'

/** Whether the person says yes. Only the first of two buttons does, and Enter presses the other one unless told otherwise. */
export const agrees = async (
  desk: Pick<Desk, 'ask'>,
  question: Omit<Question, 'kind' | 'cancel'> & Partial<Pick<Question, 'kind'>>,
  over?: AppWindow,
  signal?: AbortSignal,
): Promise<boolean> => (await desk.ask({ kind: 'warning', preferred: 1, cancel: 1, ...question }, over, signal)) === 0
