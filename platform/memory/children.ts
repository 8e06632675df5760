import { PassThrough } from 'node:stream'
import type { ChildOptions, StartChild } from '../children.ts'
import { createEmitter } from '../emitter.ts'
import { nextTurn } from './turns.ts'

/** A started program, from its own side. */
export interface MemoryChild {
  readonly entry: string
  readonly options: ChildOptions
  readonly pid: number | undefined
  /** What the app posted and the program heard. It listens from the turn after its start on. */
  readonly heard: unknown[]
  /** What the app posted before that. */
  readonly lost: unknown[]
  readonly running: boolean
  /** Runs at each message that the program hears. */
  listen(run: (message: unknown) => void): void
  post(message: unknown): void
  write(text: string): void
  exit(code?: number): void
  /** Runs as it ends, however that comes. */
  atEnd(run: () => void): void
  /** Goes on running when it is asked to stop; "at-once" still ends it. */
  stubborn: boolean
  /** Whether it uses the disk. */
  atWork: boolean
  /** Whether it has its ports. */
  listening: boolean
}

/** Each started program does what `begin` has it do, from the turn on in which it is there. */
export function createChildren(begin: (child: MemoryChild) => void = () => {}) {
  const children: MemoryChild[] = []

  const startChild: StartChild = (entry, options) => {
    const events = createEmitter<{ spawn: undefined; message: unknown; exit: number }>()
    const output = new PassThrough()
    const errors = new PassThrough()
    const heard: unknown[] = []
    const lost: unknown[] = []
    let pid: number | undefined
    let listens = false
    let listener = (_message: unknown) => {}
    let running = true

    const child: MemoryChild = {
      entry,
      options,
      get pid() {
        return pid
      },
      heard,
      lost,
      get running() {
        return running
      },
      listen(run) {
        listener = run
      },
      post: (message) => events.emit('message', structuredClone(message)),
      write: (text) => void output.write(text),
      exit(code = 0) {
        if (!running) return
        running = false
        output.end()
        errors.end()
        events.emit('exit', code)
      },
      atEnd: (run) => void events.on('exit', run),
      stubborn: false,
      atWork: false,
      listening: true,
    }
    children.push(child)
    void start()

    return {
      get pid() {
        return pid
      },
      output,
      errors,
      post(message) {
        if (!running) throw new Error('the child is gone')
        const copy = structuredClone(message)
        if (!listens) return void lost.push(copy)
        heard.push(copy)
        listener(copy)
      },
      stop(how) {
        if (!running) return false
        if (how === 'at-once' || !child.stubborn) void nextTurn().then(() => child.exit(how === 'at-once' ? 137 : 143))
        return true
      },
      listensOn: () => running && child.listening,
      usesDisk: () => running && child.atWork,
      on: events.on,
    }

    async function start() {
      await nextTurn()
      if (!running) return
      pid = 1000 + children.length
      events.emit('spawn', undefined)
      await nextTurn()
      listens = true
      if (running) begin(child)
    }
  }

  return {
    startChild,
    seen: {
      /** Every program that the app started, the oldest first. */
      children,
    },
  }
}
