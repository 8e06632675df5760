import * as v from 'valibot'
import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { readCloudBots } from '../bot-moves/cloud-bots.ts'
import { refusal } from '../bot-moves/refusal.ts'
import type { OneHomeNeeds } from '../one-home/needs.ts'

const form = cleaner(v.object({ startedAt: v.number(), bots: v.array(v.string()) }))
const NO_ANSWER = 'The server did not answer.'

type Send = OneHomeNeeds['send']

/**
 * A send to a server of the person's own. Once the move is called off, each copy that it has brought becomes a line that leads
 * here: it would answer beside the bot on this computer. Bots that the server had before stay as they are.
 */
export function leavingNoCopies(
  send: Send,
  {
    file,
    startedAt,
    session,
    me,
  }: {
    readonly file: JsonFile
    /** When the present move began. */
    readonly startedAt: () => number | undefined
    readonly session: () => Promise<OwnerSession>
    /** This computer, as lines there name it. */
    readonly me: () => Promise<{ readonly id: string; readonly name: string }>
  },
): Send {
  function brought(): readonly string[] {
    const before = form(file.read())
    return before && before.startedAt === startedAt() ? send.known().filter((id) => !before.bots.includes(id)) : []
  }

  async function within<Result>(work: (there: OwnerSession) => Promise<Result>): Promise<Result> {
    const there = await session()
    try {
      return await work(there)
    } finally {
      await there.close().catch(() => {})
    }
  }

  async function noteTheirs() {
    const now = startedAt()
    if (now === undefined || form(file.read())?.startedAt === now) return
    const listed = await within(({ call }) => call('GET', '/api/bots?messages=0'))
    if (!listed.ok) throw refusal(listed, NO_ANSWER)
    const bots = readCloudBots(listed.body).filter(({ movedTo }) => !movedTo)
    file.write({ v: 1, startedAt: now, bots: bots.map(({ id }) => id) })
  }

  /** Fails while it may still answer there. */
  async function leaveLine({ call }: OwnerSession, id: string, team: Awaited<ReturnType<typeof me>>) {
    const route = `/api/bot-moves/${id}`
    const now = await call('GET', route)
    if (now.own && now.status === 404) return
    if (!now.ok) throw refusal(now, NO_ANSWER)
    const { movedTo } = Object(now.body)
    // It was a line before, and is one again.
    if (movedTo?.back) await call('DELETE', route)
    if (movedTo?.back || movedTo?.state === 'moved') return
    for (const state of ['place-moving', 'place-moved']) {
      const answer = await call('POST', route, { v: 1, state, team })
      if (!answer.ok) throw refusal(answer, NO_ANSWER)
    }
  }

  return {
    ...send,
    async move(options) {
      await noteTheirs()
      return send.move(options)
    },
    tookNothing: (from) => send.tookNothing(from) && brought().length === 0,
    async takeBack() {
      const team = await me()
      await within(async (there) => {
        for (const id of brought()) await leaveLine(there, id, team)
      })
      return send.takeBack()
    },
  }
}
