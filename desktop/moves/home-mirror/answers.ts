import type { CallOptions, CloudAnswer, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { isRecord } from '../../ground/forms.ts'
import { reasonOf } from '../../ground/steps.ts'
import { MARGIN_BYTES, NO_ROOM } from '../bot-moves/between-places/room-look.ts'
import { sentence } from '../cloud-send/outcome.ts'

/** This computer's server, called as its owner. */
export interface ServerHere {
  call(method: string, route: string, body?: unknown, options?: CallOptions): Promise<CloudAnswer>
  upload(route: string, bytes: Uint8Array<ArrayBuffer>, type?: string): Promise<CloudAnswer>
}

/** The same, for as long as the disk has room: My Cloud can have far more than this computer, and nothing works on a full one. */
export const withRoom = (local: ServerHere, freeBytes: () => Promise<number>): ServerHere => ({
  ...local,
  upload: async (route, bytes, type) =>
    (await freeBytes()) - bytes.length < MARGIN_BYTES / 2 ? NO_ROOM : local.upload(route, bytes, type),
})

/** This computer's server as a place that takes a send. */
export const sessionHere = ({ call, upload }: ServerHere): OwnerSession => ({
  origin: 'here',
  call,
  upload: (route, bytes, type) => upload(route, new Uint8Array(bytes), type),
  fetch: () => Promise.reject(new Error('Nothing is downloaded.')),
  async close() {},
})

/** What a refusal says of itself. */
export const errorIn = ({ body }: Pick<CloudAnswer, 'body'>) => (isRecord(body) ? sentence(body.error) : undefined)

/** An answer that ends what it was asked for. */
export const failedBy = (answer: CloudAnswer, fallback: string) =>
  Object.assign(new Error(errorIn(answer) ?? fallback), { status: answer.status })

/** Why something failed, as one line of the log. */
export const words = (error: unknown) => sentence(reasonOf(error)) ?? 'no reason given'
