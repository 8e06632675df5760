import { hash } from 'node:crypto'
import type { SshRecord } from '../../../ground/saved-places/cleaning.ts'
import { isRemote } from '../../../ground/saved-places/environments.ts'
import { reasonOf } from '../../../ground/steps.ts'
import type { SshClient, SshRun } from '../ssh-client.ts'
import { sshProblem } from '../ssh-problem.ts'
import { DEFAULT_FOLDER, DEFAULT_REMOTE_PORT, isFolder, isPort, isUser, isVersion, sshTarget } from './allowed.ts'
import type { InstallInput } from './install-input.ts'
import {
  IDLE,
  type InstallEvent,
  type InstallStep,
  type InstallView,
  type MachineFacts,
  nextView,
} from './install-view.ts'
import { type PairingNeeds, pairWithServer } from './pair-with-server.ts'
import { type Facts, parseLine, redact } from './script-lines.ts'
import { installScript, NODE_PIN, preflightScript, startScript, uninstallScript } from './scripts.ts'
import { serviceLayout } from './service-files.ts'
import { Stop } from './stop.ts'
import { preflightVerdict, type Verdict } from './verdict.ts'
import { compareVersions } from './version-order.ts'

const NAME_MAX = 60

interface Needs extends PairingNeeds {
  readonly client: Pick<SshClient, 'run'>
  /** Of this app, and so of the server that it brings. */
  readonly version: string
  readonly onChange: (view: InstallView) => void
}

/** One run. What each step learns is there for those after it. */
interface Run extends InstallInput {
  readonly folder: string
  readonly port: number
  readonly signal: AbortSignal
  readonly tell: (event: InstallEvent) => void
  found: Facts
  verdict: Extract<Verdict, { ok: true }> | undefined
  installed: Facts
}

/** A step that is a script there: what it sends, or nothing where there is nothing to do, and what its facts give. */
interface ScriptStep {
  readonly step: InstallStep
  readonly script: (run: Run, appVersion: string) => string | undefined
  readonly learn: (run: Run, facts: Facts) => void
}

const SCRIPT_STEPS: readonly ScriptStep[] = [
  { step: 'connect', script: () => "echo; echo '@@done'\n", learn() {} },
  {
    step: 'check',
    script: ({ folder, port }, version) => preflightScript({ folder, port, ...(isVersion(version) && { version }) }),
    learn(run, facts) {
      run.tell({ event: 'facts', machine: machineOf(facts) })
      const verdict = preflightVerdict(facts)
      if (!verdict.ok) throw new Stop(`machine-${verdict.blocker}`)
      for (const note of verdict.notes) run.tell({ event: 'note', note })
      Object.assign(run, { found: facts, verdict })
    },
  },
  {
    step: 'install',
    script({ found, folder, port, verdict, tell }, appVersion) {
      const there = found.get('installed')
      const floor = isVersion(there) ? there : undefined
      const isNewer = compareVersions(floor, appVersion) === 1
      if (isNewer) {
        tell({ event: 'note', note: 'kept' })
        tell({ event: 'detail', detail: 'kept' })
      }
      const version = isNewer && floor ? floor : appVersion
      return verdict && installScript({ version, platform: verdict.platform, folder, port, floor })
    },
    learn(run, facts) {
      if (!isPort(portOf(facts))) throw new Stop('port')
      run.installed = facts
    },
  },
  {
    step: 'start',
    script(run) {
      const { found, folder, installed, verdict } = run
      if (!verdict || isUpToDate(run)) return undefined
      const port = portOf(installed)
      const layout = serviceLayout({ home: found.get('home') ?? '', folder, port, nodeVersion: NODE_PIN.version })
      return startScript(verdict.keep, layout, { folder, port })
    },
    learn({ tell }, facts) {
      if (facts.get('linger') === 'yes') tell({ event: 'note over', note: 'linger' })
    },
  },
]

/** Sets the app's server up on a machine that the person reaches over SSH, step by step, and mends or updates it there. */
export function createServerInstall(needs: Needs) {
  const { client, tunnels, environments, version, onChange } = needs
  let view = IDLE
  let latest: AbortController | undefined

  function happened(event: InstallEvent): InstallView {
    view = nextView(view, event)
    onChange(view)
    return view
  }

  async function runAll(run: Run, mine: AbortController) {
    try {
      for (const step of SCRIPT_STEPS) {
        if (step.step !== 'connect') run.tell({ event: 'step', step: step.step })
        const script = step.script(run, version)
        if (script) step.learn(run, await runScript(step.step, script, run))
      }
      run.tell({ event: 'step', step: 'pair' })
      const result = await pairWithServer(placeThere(run), run.name, needs)
      // The person may have called it off when it was as good as done.
      if (latest === mine) happened({ event: 'done', result })
    } catch (error) {
      const { code, detail } = error instanceof Stop ? error : new Stop('unexpected', reasonOf(error))
      run.tell({ event: 'fail', code, detail })
    }
  }

  async function runScript(step: InstallStep, script: string, { target, sshPort, signal, tell }: Run): Promise<Facts> {
    const heard = createHearing((detail) => tell({ event: 'detail', detail }))
    const end = await client.run(target, script, { sshPort, signal, onLine: heard.line })
    signal.throwIfAborted()
    const trouble = troubleOf(step, end, heard)
    if (trouble) throw trouble
    return heard.facts
  }

  return {
    view: () => view,
    /** Begins, and answers how it looks now. Only one runs at a time. */
    start(input: InstallInput): InstallView {
      if (view.status === 'running') return view
      const wanted = sshTarget(input.target)
      if (!wanted.ok) return happened({ event: 'fail', code: `target-${wanted.problem}` })
      const { sshPort, port = DEFAULT_REMOTE_PORT } = input
      const folder = input.folder || DEFAULT_FOLDER
      const isSshPort = sshPort === undefined || (Number.isInteger(sshPort) && sshPort >= 1 && sshPort <= 65_535)
      if (!isFolder(folder) || !isPort(port) || !isSshPort) return happened({ event: 'fail', code: 'options' })

      const { target } = wanted
      const name = input.name.trim().slice(0, NAME_MAX)
      const mine = new AbortController()
      latest = mine
      const { signal } = mine
      const tell = (event: InstallEvent) => void (signal.aborted || happened(event))
      happened({ event: 'begin', target, name })
      const nothing: Facts = new Map()
      const run = { target, name, sshPort, port, folder, signal, tell, found: nothing, installed: nothing }
      void runAll({ ...run, verdict: undefined }, mine)
      return view
    },
    /** What runs there ends by itself, at a point from which the next run goes on. */
    cancel(): InstallView {
      latest?.abort()
      return happened({ event: 'cancel' })
    },
    /** The person may have taken off the server that was set up last: then it says nothing of that any more. */
    placesChanged() {
      const { result } = view
      if (result && !environments().some(({ id }) => id === result.id)) happened({ event: 'cancel' })
    },
    /** Stops and removes the server there. Its place stays among the person's. */
    async uninstall(id: string, removeData: boolean) {
      const entry = environments().find((saved) => saved.id === id)
      if (!isRemote(entry) || !entry.ssh) return { ok: false, problem: 'gone' } as const
      const { target, sshPort, folder } = entry.ssh
      const heard = createHearing()
      const script = uninstallScript({ folder, removeData })
      const { code, stderr } = await client.run(target, script, { sshPort, onLine: heard.line })
      if (code !== 0 || !heard.isDone()) {
        const problem = heard.failure()?.code === 'busy' ? 'busy' : code === 255 ? sshProblem(stderr) : 'other'
        return { ok: false, problem } as const
      }
      tunnels.stop(id)
      return { ok: true } as const
    },
  }
}

/** Gathers what a script says. */
function createHearing(onStep: (step: string) => void = () => {}) {
  const facts = new Map<string, string>()
  let failure: Stop | undefined
  let anything = false
  let isDone = false
  return {
    facts,
    isDone: () => isDone,
    failure: () => failure,
    anything: () => anything,
    line(text: string) {
      anything = true
      const line = parseLine(text)
      if (line?.kind === 'fact') facts.set(line.key, line.value)
      if (line?.kind === 'step') onStep(line.step)
      if (line?.kind === 'done') isDone = true
      if (line?.kind === 'fail') failure = new Stop(line.code, line.detail)
    },
  }
}

/** Why a script didn't do its work, in one code: by its own word, else by ssh's, else by how it ended. */
function troubleOf(
  step: InstallStep,
  { code, stderr }: SshRun,
  { failure, anything, isDone }: ReturnType<typeof createHearing>,
): Stop | undefined {
  // A shell there can end well and not have run it.
  if (failure() || (code === 0 && isDone())) return failure()
  const detail = redact(stderr.trim().split('\n').slice(-3).join(' '))
  // ssh keeps this one for itself.
  if (code !== 255) return new Stop(`${step}-exit`, detail)
  const problem = sshProblem(stderr)
  const wasThere = step !== 'connect' || anything()
  return new Stop(wasThere && ['other', 'unreachable'].includes(problem) ? 'ssh-dropped' : `ssh-${problem}`, detail)
}

const portOf = (facts: Facts) => Number(facts.get('port'))

/** Whether the server that runs there is the very one that was to be installed. */
const isUpToDate = ({ found, installed }: Run) =>
  found.get('port') !== 'none' &&
  found.get('running') === 'yes' &&
  found.get('installed') === installed.get('version') &&
  // A line that dropped after the switch left the one before running.
  installed.get('unproved') !== 'yes'

function placeThere({ target, sshPort, folder, found, installed }: Run): Omit<SshRecord, 'localPort'> {
  const install = installKey(installed.get('install_id'), found.get('user'))
  return {
    ...{ target, remotePort: portOf(installed), folder },
    ...(sshPort !== undefined && { sshPort }),
    ...(install && { install }),
  }
}

/**
 * Knows an install again, whatever name leads to it. Machines made from one image have all in common but the id that each
 * install wrote for itself.
 */
export const installKey = (id: string | undefined, user: string | undefined) =>
  id && /^[\da-f]{32}$/.test(id) && isUser(user) ? hash('sha256', `${id}\n${user}`).slice(0, 32) : undefined

function machineOf(facts: Facts): MachineFacts {
  const [user = '', installed] = [facts.get('user'), facts.get('installed')]
  return {
    user: isUser(user) ? user : null,
    os: facts.get('os') ?? '',
    arch: facts.get('arch') ?? '',
    diskMb: Number(facts.get('disk_mb')) || null,
    node: facts.get('node') ?? 'none',
    docker: facts.get('docker') === 'yes',
    installed: !installed || installed === 'none' ? null : installed,
  }
}
