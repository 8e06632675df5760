import type { Child } from '../../../platform/children.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

/** Keeps this computer's server in the know of one thing: each new server hears it, and none hears the same twice in a row. */
export function createServerFact({
  about,
  message,
  server,
  log,
}: {
  /** For the log. */
  about: string
  /** How things stand. */
  message: () => object
  server: () => Child | undefined
  log: Log
}) {
  let sent: { readonly child: Child; readonly text: string } | undefined

  function changed() {
    const child = server()
    if (!child) return
    const news = message()
    const text = JSON.stringify(news)
    if (sent?.child === child && sent.text === text) return
    try {
      child.post(news)
      sent = { child, text }
    } catch (error) {
      log(`${about} fact sync failed: ${reasonOf(error)}`)
    }
  }

  return {
    changed,
    serverStarted() {
      sent = undefined
      changed()
    },
  }
}
