import type { SharedOperation } from '../../desktop/lending/job.ts'
import type { Clock } from '../clock.ts'
import { digest } from '../digest.ts'
import type { Random } from '../random.ts'

/** A question for a job is held open for so long. The desktop gives up a little later. */
const HELD_MS = 25_000
/** A computer that hasn't asked for that long is away, and its job with it. */
const AWAY_MS = 60_000

type Operation = Omit<SharedOperation, 'computer_id'>
interface Bot {
  readonly name: string
  readonly color?: string
}
interface Job {
  readonly id: string
  readonly operation: SharedOperation
  readonly by: Bot
  readonly done: PromiseWithResolvers<string>
}
/** How a computer introduced itself, with all that it lends. */
interface Introduction {
  readonly id: string
  readonly name: string
  readonly folders: readonly { readonly id: string; readonly name: string }[]
}
interface Computer extends Introduction {
  readonly digest: string
  heardAt: number
  readonly jobs: Job[]
  /** The job that it has. */
  running?: Job | undefined
  /** Ends its question, which waits for a job. */
  wake(): void
}

/** The computers that are lent to this place, known until it starts again. Its bots work on the newest. */
export function createLentComputers({
  clock,
  random,
  dropped,
}: {
  clock: Clock
  random: Random
  /** It is no longer lent to this place. */
  dropped(id: string): void
}) {
  const computers = new Map<string, Computer>()
  const known = (id: string, secret: string) => {
    const computer = computers.get(id)
    return computer?.digest === digest(secret) ? computer : undefined
  }
  const newest = () => [...computers.values()].findLast(({ heardAt }) => clock.now() - heardAt < AWAY_MS)
  /** Whoever comes back asks for the next job: what it was at is lost. */
  function lose(computer: Computer) {
    computer.running?.done.reject(new Error(`${computer.name} was cut off in the middle of this.`))
    computer.running = undefined
  }
  /** While a bot waits for a computer that may never come back. */
  function watch(computer: Computer) {
    clock.after(AWAY_MS, () => {
      const waits = computers.get(computer.id) === computer && (computer.running ?? computer.jobs[0])
      if (!waits) return
      if (clock.now() - computer.heardAt < AWAY_MS) watch(computer)
      else drop(computer)
    })
  }
  function drop(computer: Computer) {
    computers.delete(computer.id)
    dropped(computer.id)
    for (const { done } of [computer.running, ...computer.jobs].filter((job) => job !== undefined))
      done.reject(new Error(`${computer.name} is no longer lent to this place.`))
    computer.wake()
  }

  return {
    /** The same one again keeps its jobs. */
    connect(introduction: Introduction, secret: string) {
      const before = computers.get(introduction.id)
      if (before && before.digest !== digest(secret)) return false
      const about = { ...introduction, digest: digest(secret), heardAt: clock.now() }
      computers.delete(introduction.id)
      computers.set(introduction.id, Object.assign(before ?? { jobs: [], wake() {} }, about))
      return true
    },
    known,
    /** The one that bots work on. */
    newest,
    /** The next job for a computer; nothing after a while. */
    async next(computer: Computer, gone: AbortSignal) {
      computer.heardAt = clock.now()
      lose(computer)
      computer.wake()
      if (!computer.jobs.length) {
        await new Promise<void>((done) => {
          const callOff = clock.after(HELD_MS, done)
          gone.addEventListener('abort', () => done(), { once: true })
          computer.wake = () => {
            callOff()
            done()
          }
        })
      }
      if (gone.aborted) {
        // It comes back with its next question.
        computer.heardAt = Number.NEGATIVE_INFINITY
        return undefined
      }
      computer.heardAt = clock.now()
      const job = computer.jobs.shift()
      if (job) computer.running = job
      return job && { id: job.id, operation: job.operation, by: job.by }
    },
    goesOn(computer: Computer, job: string) {
      computer.heardAt = clock.now()
      return computer.running?.id === job
    },
    finish(computer: Computer, job: string, said: string) {
      if (computer.running?.id !== job) return false
      computer.running.done.resolve(said)
      computer.running = undefined
      return true
    },
    drop,
    /** Has a job done for a bot. Answers with what came back; fails when the computer is gone before that. */
    async ask(operation: Operation, by: Bot): Promise<string> {
      const computer = newest()
      if (!computer) throw new Error('No computer is lent to this place.')
      const folder = operation.command === undefined && { folder_id: computer.folders[0]?.id }
      const done = Promise.withResolvers<string>()
      computer.jobs.push({
        id: random.id(),
        operation: { computer_id: computer.id, ...folder, ...operation },
        by,
        done,
      })
      watch(computer)
      computer.wake()
      return done.promise
    },
  }
}
export type LentComputers = ReturnType<typeof createLentComputers>
