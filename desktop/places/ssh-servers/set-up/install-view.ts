import { redact } from './script-lines.ts'

const STEPS = ['connect', 'check', 'install', 'start', 'pair'] as const
export type InstallStep = (typeof STEPS)[number]
type StepState = 'waiting' | 'running' | 'done' | 'failed'

/** What the check read of the machine, for the person. */
export interface MachineFacts {
  readonly user: string | null
  readonly os: string
  readonly arch: string
  readonly diskMb: number | null
  readonly node: string
  readonly docker: boolean
  readonly installed: string | null
}

/** How a set-up goes, as its page draws it. */
export interface InstallView {
  readonly status: 'idle' | 'running' | 'failed' | 'done'
  readonly target?: string
  readonly name?: string
  readonly steps: Readonly<Record<InstallStep, StepState>>
  readonly notes: readonly string[]
  /** What the step that runs is at. */
  readonly detail?: string
  readonly machine?: MachineFacts
  readonly failure?: { readonly step: InstallStep; readonly code: string; readonly detail: string }
  readonly result?: { readonly id: string; readonly name: string; readonly version: string | null }
}

export type InstallEvent =
  | { readonly event: 'begin'; readonly target: string; readonly name: string }
  | { readonly event: 'step'; readonly step: InstallStep }
  | { readonly event: 'detail'; readonly detail: string }
  | { readonly event: 'facts'; readonly machine: MachineFacts }
  | { readonly event: 'note' | 'note over'; readonly note: string }
  | { readonly event: 'fail'; readonly code: string; readonly detail?: string }
  | { readonly event: 'done'; readonly result: NonNullable<InstallView['result']> }
  | { readonly event: 'cancel' }

const DETAIL_MAX = 600

const everyStep = (state: (at: number) => StepState) =>
  Object.fromEntries(STEPS.map((step, at) => [step, state(at)])) as InstallView['steps']
const upTo = (step: InstallStep) => {
  const now = STEPS.indexOf(step)
  return everyStep((at) => (at < now ? 'done' : at === now ? 'running' : 'waiting'))
}

export const IDLE: InstallView = { status: 'idle', steps: everyStep(() => 'waiting'), notes: [] }

/** How it looks after something has happened. */
export function nextView(view: InstallView, happened: InstallEvent): InstallView {
  const { detail: _, ...rest } = view
  switch (happened.event) {
    case 'begin':
      return { ...IDLE, status: 'running', target: happened.target, name: happened.name, steps: upTo('connect') }
    case 'step':
      return { ...rest, steps: upTo(happened.step) }
    case 'detail':
      return { ...view, detail: happened.detail }
    case 'facts':
      return { ...view, machine: happened.machine }
    case 'note':
      return { ...view, notes: [...new Set([...view.notes, happened.note])] }
    case 'note over':
      return { ...view, notes: view.notes.filter((note) => note !== happened.note) }
    case 'fail': {
      const step = STEPS.find((name) => view.steps[name] === 'running') ?? 'connect'
      const failure = { step, code: happened.code, detail: redact(happened.detail ?? '').slice(0, DETAIL_MAX) }
      return { ...rest, status: 'failed', steps: { ...view.steps, [step]: 'failed' }, failure }
    }
    case 'done':
      return { ...rest, status: 'done', steps: everyStep(() => 'done'), result: happened.result }
    case 'cancel':
      return IDLE
  }
}
