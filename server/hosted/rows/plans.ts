import { type Rows, row } from '../../http.ts'
import type { Hosted } from '../hosted.ts'

export const rows: Rows<Hosted> = () => [
  row({
    at: 'GET /api/public/config',
    who: 'anybody',
    answer: () => ({ plans: [], trial: { days: 7, creditUsd: 5, reminderDays: 2 }, refundDays: 14 }),
  }),
]
