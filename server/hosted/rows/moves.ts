import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Hosted } from '../hosted.ts'

const report = v.object({ installation: v.pipe(v.string(), v.minLength(1)) })
const done = { cloudContractVersion: 1, recorded: true }
/** One that is being set up runs for whoever moved there. */
const whereabouts = {
  checkout: 'live',
  setting_up: 'live',
  ready: 'live',
  payment_problem: 'live',
  ended: 'ended',
  deleted: 'deleted',
} as const

/** What computers report of their bots' move to My Cloud. */
export const rows: Rows<Hosted> = ({ accounts, clouds }) => [
  row({
    at: 'POST /api/cloud/desktop/moved',
    who: ['device'],
    body: report,
    answer({ caller, body }) {
      const account = accounts.ofDevice(caller)
      if (!clouds.of(account).own.length) return refused(409, 'not_moved')
      const { movedFrom = [] } = account
      const { name = '' } = accounts.device(caller.id ?? '') ?? {}
      // One that signs in anew keeps its place.
      if (!movedFrom.some(({ installationId }) => installationId === body.installation))
        accounts.setMovedFrom(account.id, [...movedFrom, { installationId: body.installation, name }])
      return done
    },
  }),
  row({
    at: 'POST /api/cloud/desktop/kept',
    who: ['device'],
    body: report,
    answer({ caller, body }) {
      const account = accounts.ofDevice(caller)
      const stays = (account.movedFrom ?? []).filter(({ installationId }) => installationId !== body.installation)
      accounts.setMovedFrom(account.id, stays)
      return done
    },
  }),
  row({
    at: 'POST /api/cloud/desktop/move-status',
    who: ['device'],
    body: v.looseObject({ v: v.number(), phase: v.string() }),
    answer: () => done,
  }),
  row({
    at: 'POST /api/cloud/desktop/moved-to',
    who: ['device'],
    body: v.object({ origin: v.string() }),
    answer({ caller, body: { origin } }) {
      const cloud = clouds.allOf(accounts.ofDevice(caller)).find(({ machine }) => machine?.origin === origin)
      return { cloudContractVersion: 1, state: cloud ? whereabouts[cloud.status] : 'unknown' }
    },
  }),
]
