import { randomUUID } from 'node:crypto'
import type { Hub, Sender } from '../../hub.ts'
import type { Frame, Page } from '../../pages.ts'
import type { Feature, FeatureHost } from '../pages/feature.ts'
import { openLine, type Requests } from './line.ts'
import { createStandstill } from './standstill.ts'
import { documentScripts } from './worlds.ts'

type Answer = (from: Sender, ...values: unknown[]) => unknown
type Ear = { run(from: Sender, ...values: unknown[]): void }

/** Where the bridges of all pages call, and the feature that gives a page its bridge. */
export function createHub({ log }: { log: (line: string) => void }) {
  const answers = new Map<string, Answer>()
  const quickAnswers = new Map<string, Answer>()
  const ears = new Map<string, Set<Ear>>()
  const standstill = createStandstill()
  const secret = `bridge-${randomUUID()}`

  const hub: Hub = {
    answer: (channel, run) => claim(answers, channel, run),
    answerNow: (channel, run) => claim(quickAnswers, channel, run),
    hear: (channel, run) => listen(ears, channel, run),
  }

  return { ...hub, feature }

  function feature({ page, events, living }: FeatureHost): Feature<Pick<Page, 'send' | 'hear'>> {
    const ownEars = new Map<string, Set<Ear>>()
    let line: ReturnType<typeof openLine> | undefined
    events.on('gone', () => line?.crashed())

    const requests: Requests = {
      call: (frame, channel, values) => answerFrom(answers, frame, channel, values),
      callNow: (frame, channel, values) => answerFrom(quickAnswers, frame, channel, values),
      tell(frame, channel, values) {
        const own = ownEars.get(channel)
        for (const { run } of [...(own?.size ? own : (ears.get(channel) ?? []))]) {
          try {
            run({ page, frame }, ...values)
          } catch (error) {
            log(`hearing ${channel} failed: ${error instanceof Error ? error.stack : error}`)
          }
        }
      },
    }

    const answerFrom = (from: Map<string, Answer>, frame: Frame | undefined, channel: string, values: unknown[]) => {
      const run = from.get(channel)
      if (!run) throw new Error(`nobody answers "${channel}"`)
      return run({ page, frame }, ...values)
    }

    return {
      operations: {
        send(channel, ...values) {
          living()
          line?.tell(channel, values)
        },
        hear(channel, run) {
          living()
          return listen(ownEars, channel, (_from, ...values) => run(...values))
        },
      },
      prepare(session, kind) {
        const { bridge } = page.options
        if (!bridge || kind !== 'page') return
        line = openLine({
          session,
          secret,
          switches: () => bridge.switches?.() ?? [],
          frame: (id) => page.frame(id),
          requests,
          standstill,
          log,
        })
        const scripts = documentScripts(secret, bridge.script)
        session.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page })
        session.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.bridge, worldName: 'bridge' })
      },
    }
  }
}

function claim(answers: Map<string, Answer>, channel: string, run: Answer) {
  if (answers.has(channel)) throw new Error(`"${channel}" is answered already`)
  answers.set(channel, run)
  return () => {
    if (answers.get(channel) === run) answers.delete(channel)
  }
}

function listen(ears: Map<string, Set<Ear>>, channel: string, run: Ear['run']) {
  const ear = { run }
  const ofChannel = ears.get(channel) ?? new Set()
  ears.set(channel, ofChannel.add(ear))
  return () => void ofChannel.delete(ear)
}
