import type { Off } from '../../../platform/events.ts'
import type { BridgeWorld } from '../../../platform/hub.ts'

export type Callback = (...values: unknown[]) => void
export type Subscription = (run: Callback) => Off
export type Forms = ReturnType<typeof createForms>

/** One conversion for each argument that is forwarded, or one for all of them. */
type Takes = readonly ((value: unknown) => unknown)[] | ((...given: never[]) => readonly unknown[])

interface Rules {
  /** Only while the person clicks or types, else it fails with these words. This computer's page is free of that. */
  readonly click?: string
  /** The same on every page. */
  readonly clickEverywhere?: string
  /** Which of the values that are sent need the click at all. */
  readonly clickFor?: (...values: never[]) => unknown
  /** Milliseconds from one such call to the next. A click counts for seconds, in which a page could ask for thousands. */
  readonly apart?: number
  /** What the page gets of the answer. */
  readonly gives?: (answer: unknown) => unknown
  /** A refusal reaches the page in the main process's words alone, so that it can be shown. */
  readonly plainErrors?: boolean
}

/** The forms that a page's operations have. Each takes the channel first. */
export function createForms(shell: BridgeWorld, ownPage: boolean) {
  const convert = (takes: Takes, given: unknown[]) =>
    typeof takes === 'function' ? takes(...(given as never[])) : takes.map((one, place) => one(given[place]))

  return {
    /** A request: the page gets a promise of the answer. */
    ask(channel: string, takes: Takes = [], rules: Rules = {}) {
      let last = Number.NEGATIVE_INFINITY
      return async (...given: unknown[]): Promise<unknown> => {
        const values = convert(takes, given)
        const click = rules.clickEverywhere ?? (ownPage ? undefined : rules.click)
        const needsClick = rules.clickFor?.(...(values as never[])) ?? true
        const isEarly = performance.now() - last < (rules.apart ?? 0)
        if (click && needsClick && (isEarly || !shell.personActs())) throw new Error(click)
        last = performance.now()
        try {
          const answer = await shell.call(channel, ...values)
          return rules.gives ? rules.gives(answer) : answer
        } catch (error) {
          if (!rules.plainErrors) throw error
          throw new Error((error as Error).message.replace(/^Error invoking remote method '[^']*': (Error: )?/, ''))
        }
      }
    },
    /** A question that the page stands still for. */
    askNow: (channel: string) => () => shell.callNow(channel),
    tell:
      (channel: string, takes: Takes) =>
      (...given: unknown[]) =>
        shell.tell(channel, ...convert(takes, given)),
    /** An event. `take` says what callbacks get of its value; undefined keeps the event from them. */
    hear:
      (channel: string, take: (value: unknown) => readonly unknown[] | undefined = (value) => [value]): Subscription =>
      (run) =>
        shell.on(channel, (value) => {
          const values = take(value)
          if (values) run(...values)
        }),
    /** A state: its callbacks get the present one once it is read, and each new one. */
    follow:
      (channel: string, first = channel): Subscription =>
      (run) => {
        shell
          .call(first)
          .then(run)
          .catch(() => {})
        return shell.on(channel, (value) => run(value))
      },
  }
}

/** Asks while the page stands still. Null where no answer came, or none that is accepted. */
export function readNow(shell: BridgeWorld, channel: string, accepts: (answer: unknown) => boolean): unknown {
  try {
    const answer = shell.callNow(channel)
    return accepts(answer) ? answer : null
  } catch {
    return null
  }
}
