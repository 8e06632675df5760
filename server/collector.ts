import type { IncomingHttpHeaders } from 'node:http'
import * as v from 'valibot'
import type { Clock } from './clock.ts'
import type { Control } from './control.ts'
import { createHandler, NOBODY, row } from './http.ts'

const event = v.looseObject({ event: v.string(), properties: v.record(v.string(), v.unknown()) })

/** All that came with one of the app's words to its makers. */
export interface Told {
  readonly headers: IncomingHttpHeaders
  readonly body: v.InferOutput<typeof event>
}

/** The makers' ear. */
export function openCollector({
  hear,
  ...needs
}: {
  readonly hear: (told: Told) => void
  readonly control: Control
  readonly clock: Clock
  restart(): void
}) {
  const rows = [
    row({
      at: 'POST /i/v0/e/',
      who: 'anybody',
      body: event,
      answer: (told) => hear({ headers: told.headers, body: told.body }),
    }),
  ]
  return { handle: createHandler({ ...needs, rows, identify: () => NOBODY }), begin() {}, close() {} }
}
