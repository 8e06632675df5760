import { appendFileSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { hostname } from 'node:os'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import type { Clock } from '../clock.ts'
import type { Control } from '../control.ts'
import { type Caller, createHandler, type Incoming, NOBODY, rowsIn } from '../http.ts'
import type { Random } from '../random.ts'
import { type Automation, createAutomations, type Run } from '../workspace/automations.ts'
import { finishRestore } from '../workspace/backup.ts'
import { thinReplaced } from '../workspace/replaced.ts'
import { createSharedFolders } from '../workspace/shared-folders.ts'
import { openWorkspace, type Workspace } from '../workspace/workspace.ts'
import { createBotLinks } from './bot-links.ts'
import { createBotsBrowsers } from './browsers/bots-browsers.ts'
import { browserDeeds } from './browsers/browser-deeds.ts'
import { createChoices } from './choices.ts'
import { createComputerAsks } from './computer-asks.ts'
import type { ConnectedApps } from './connected-apps.ts'
import { createProof, environmentId } from './environment-id.ts'
import { fileDeeds } from './file-deeds.ts'
import { openToGuests } from './guests.ts'
import { createHomeInbox } from './home-inbox.ts'
import { createHomeLease } from './home-lease.ts'
import { createLastLaunch } from './last-launch.ts'
import { createLearningService } from './learning-service.ts'
import { createLentComputers } from './lent-computers.ts'
import { lentDeeds } from './lent-deeds.ts'
import { createLentLinks } from './lent-links.ts'
import { createOrganization } from './organization.ts'
import type { Owner } from './owner.ts'
import { createPackages } from './packages.ts'
import { createPower } from './power.ts'
import { routineDeeds } from './routine-deeds.ts'
import type { Screen } from './screen.ts'
import { createSessions, sessionCaller } from './sessions.ts'
import type { SessionsElsewhere } from './sessions-elsewhere.ts'
import { createSignedRequests } from './signed-requests.ts'
import { createStop } from './stop.ts'
import { createTravellers } from './travellers.ts'
import { createTurns } from './turns.ts'
import { createUpdates } from './updates.ts'
import { visitDeeds } from './visit-deeds.ts'
import { refuseWhatWouldBeLost } from './would-be-lost.ts'

const THINS_MS = 600_000

/** Where bots live: this computer, a Cloud of the person's or of a team, or a server of their own. All answer alike. */
export type PlaceKind = 'computer' | 'cloud' | 'team' | 'server'

interface PlaceNeeds {
  readonly kind: PlaceKind
  readonly dataDir: string
  /** What people call it; the machine's own name when nobody gave it one. */
  readonly name?: string | undefined
  readonly version?: string | undefined
  readonly control: Control
  readonly clock: Clock
  readonly random: Random
  /** Where it answers. Asked for with each request, since a port may only be known once it listens. */
  origin(): string
  /** Knows this computer's own owner by the desktop's header. */
  readonly owner?: Owner | undefined
  /** Reaches other places; by their sockets unless a world says otherwise. */
  readonly fetch?: typeof globalThis.fetch | undefined
  /** With which this computer's server talks to the person's other places. */
  readonly elsewhere?: SessionsElsewhere | undefined
  /** This computer's, for its own bots. */
  readonly screen?: Screen | undefined
  readonly connectedApps?: ConnectedApps | undefined
  /** How long a Cloud's machine takes to wake. */
  readonly wakesMs?: number | undefined
  /** Reaches the desktop that started this server, and nobody else. */
  readonly toDesktop?: ((message: object) => void) | undefined
  /** The launch of the desktop that started this server. */
  readonly launchId?: string | undefined
  /** The record of all runs of automations that the places of a world share. */
  readonly runsFile?: string | undefined
  /** This computer's keys are in it. */
  readonly environment?: NodeJS.ProcessEnv | undefined
  restart(silentMs?: number): void
}

/** Opens a data folder and all that lives in it. Nothing runs there before `begin`. */
export async function openPlace(needs: PlaceNeeds) {
  const place = furnish(needs)
  const { sessions, workspace, begin, rest } = place
  const rows = openToGuests(refuseWhatWouldBeLost(await rowsIn(new URL('rows/', import.meta.url), place), place), place)
  let closed = false
  const power = createPower({
    ...needs,
    slept() {
      place.lentLinks.sleep()
      rest()
    },
    woke() {
      if (!closed) begin()
    },
  })

  return {
    ...place,
    power,
    handle: createHandler({ ...needs, rows, power, identify }),
    /** Takes the link of a computer that is lent to this place. */
    takeSocket: (request: IncomingMessage, socket: Duplex) =>
      place.lentLinks.take(request, socket, { caller: identify(request), power }),
    /** Stops where it is, as a killed server does. The next one on this folder goes on from there. */
    close() {
      closed = true
      rest()
      workspace.close()
    },
  }

  function identify({ headers }: Pick<Incoming, 'headers'>): Caller {
    const { port, hostname } = new URL(needs.origin())
    if (needs.owner?.asksByPhone(headers)) return { role: 'member' }
    // Another site's page asks for nobody, whatever its browser sends along. A tunnel may lead here from anywhere.
    const ownPage = !headers.origin || URL.parse(headers.origin)?.host === headers.host
    const session = sessionCaller(sessions, { headers, port: Number(port), ownPage })
    // One that has ended signs nothing, and this computer's owner must drop it before the header counts again.
    if (session === 'ended') return NOBODY
    if (session) return session
    // A name that somebody points at this computer makes no page its owner's.
    return ownPage && URL.parse(`http://${headers.host}`)?.hostname === hostname && needs.owner?.asks(headers)
      ? { role: 'owner' }
      : NOBODY
  }
}

/** Nobody comes to an empty place. */
function welcome({ bots, chats }: Workspace) {
  const { id, threadId, name } = bots.add({
    name: 'Zelk',
    title: 'Chief of staff',
    chiefOfStaff: true,
    defaultBot: true,
  })
  chats.open({ threadId, title: name, bot: id })
}

/** A line of the record that the places of a world share. "started" is written before anything runs. */
export interface RunEntry {
  readonly what: 'started' | 'ended'
  readonly automation: string
  readonly run: string
  readonly due?: number
  readonly place: { readonly environmentId: string; readonly name: string }
  readonly at: number
}

/** What the rows of a place stand on. */
export type Place = ReturnType<typeof furnish>

function furnish(needs: PlaceNeeds) {
  const {
    toDesktop,
    dataDir,
    clock,
    random,
    control,
    runsFile,
    environment,
    fetch = globalThis.fetch,
    name = hostname(),
  } = needs
  const own = { now: clock.now, newId: random.id, diskFull: () => control.state().fullDisk, environment }
  // Once the person's bots are home, nobody waits for it. What fails is done after the next return.
  const isRestored = finishRestore(dataDir)
  if (isRestored) clock.after(THINS_MS, () => void thinReplaced(dataDir).catch(() => {}))
  const workspace = openWorkspace({ dataDir, ...own })
  const ownPort = () => Number(new URL(needs.origin()).port)
  const browserChanged = (id: string) => {
    const bot = workspace.bots.get(id)
    if (bot) workspace.browsing(bot)
  }
  const identity = () => control.state().identity ?? environmentId(dataDir, random.id)
  const sessions = createSessions({ store: workspace.store, clock, random })
  const lentComputers = createLentComputers({ clock, random, dropped: (id) => lentLinks.end(id) })
  const lentLinks = createLentLinks(lentComputers)
  const sharedFolders = createSharedFolders({ dataDir, newId: random.id, clock })
  const computerAsks = createComputerAsks({ clock, random, changed: (thread) => workspace.writing(thread) })
  const browsers =
    toDesktop &&
    createBotsBrowsers({ dataDir, ownPort, send: toDesktop, changed: browserChanged, record: control.record, clock })
  const packages = createPackages({
    folder: environment?.KIV_ORG_LIBRARY ?? join(dataDir, 'org-library'),
    workspace,
    rests: () => stop.on() || homeLease.rests(),
    tell: (message) => toDesktop?.(message),
  })
  const organization =
    needs.kind === 'computer' ? createOrganization({ dataDir, packages, now: clock.now, fetch }) : undefined
  const turns = createTurns({
    workspace,
    clock,
    deeds: [
      ...fileDeeds(sharedFolders),
      ...routineDeeds({ automations: () => automations, clock }),
      ...(organization?.deeds() ?? []),
      ...(needs.kind === 'cloud' ? visitDeeds(lentLinks) : []),
      ...(['cloud', 'server'].includes(needs.kind)
        ? lentDeeds(lentComputers, computerAsks, workspace, sharedFolders.lent, clock)
        : []),
      ...(needs.connectedApps?.deeds ?? []),
      // Before those of browsers, which take any text.
      ...(needs.screen?.deeds((bot) => browsers?.opened()?.tab(bot) !== undefined) ?? []),
      ...(browsers ? browserDeeds({ open: browsers.open, attachments: workspace.attachments }) : []),
    ],
    ended(run) {
      automations.ended(run.automation, run.id, 'done')
      tell('ended', { automation: run.automation, run: run.id })
    },
  })
  const automations = createAutomations({
    store: workspace.store,
    clock,
    newId: random.id,
    rests: () => homeLease.rests(),
    start,
  })
  // It may have run what fell due since that day.
  if (isRestored) automations.skip()
  const askSigned = createSignedRequests(fetch)
  const botLinks = createBotLinks({ store: workspace.store, clock, random, fetch, askSigned, identity, name })
  const travellers = createTravellers({ workspace, turns, automations, clock })
  const stop = createStop(dataDir, clock)
  const homeLease = createHomeLease({
    store: workspace.store,
    clock,
    fellSilent: automations.leave,
    changed: work,
  })
  const homeInbox = createHomeInbox({ store: workspace.store, clock, turns, homeLease })
  const updates = createUpdates({
    ...{ store: workspace.store, clock, control, version: needs.version },
    underWay: turns.underWay,
    changed: work,
    restart: needs.restart,
  })
  let isUp = false
  return {
    ...needs,
    name,
    identity,
    prove: createProof(dataDir),
    workspace,
    sessions,
    turns,
    browsers,
    automations,
    lentComputers,
    lentLinks,
    computerAsks,
    askSigned,
    botLinks,
    travellers,
    /** How many others can sign in here. */
    sharedWith: () => sessions.all().filter(({ role }) => role === 'member').length,
    choices: createChoices(random.id),
    lastLaunch: createLastLaunch(needs),
    learningService: createLearningService(needs),
    sharedFolders,
    stop,
    homeLease,
    homeInbox,
    updates,
    organization,
    /** The computers whose bots moved here, by their servers' ids. */
    movers: workspace.store.records<{ readonly id: string; readonly computer: string }>('mover'),
    /** Everything runs from now on, unless the bots live elsewhere. */
    begin() {
      if (stop.on()) return
      if (!workspace.bots.all().length) welcome(workspace)
      homeLease.watch()
      isUp = true
      work()
      botLinks.begin()
      travellers.watch()
    },
    rest() {
      isUp = false
      work()
      botLinks.rest()
      travellers.rest()
      homeLease.rest()
    },
  }

  /** The bots work here, unless they rest for another place or for a restart. */
  function work() {
    const mayWork = isUp && !updates.isHeld()
    const works = mayWork && !homeLease.rests()
    if (works) homeInbox.clear()
    turns.may(works ? 'everything' : mayWork && homeLease.answers() ? 'answers' : 'nothing')
    if (works) automations.begin()
    else automations.rest()
  }

  function start({ id, botId, title, prompt }: Automation, run: Run) {
    // One conversation for all its runs: a year of them is one more line in the list, not thousands.
    const threadId = id.replace(':', '-')
    workspace.chats.open({ threadId, title, bot: botId })
    workspace.chats.mark(threadId, { routineRunId: run.id })
    const { id: to } = workspace.chats.write(threadId, { id: run.id, kind: 'text', role: 'user', text: prompt })
    turns.answer({ threadId, to, text: prompt, run: { automation: id, id: run.id } })
    tell('started', { automation: id, run: run.id, due: run.due })
  }

  function tell(what: RunEntry['what'], about: Pick<RunEntry, 'automation' | 'run' | 'due'>) {
    if (!runsFile) return
    const line: RunEntry = { what, ...about, place: { environmentId: identity(), name }, at: clock.now() }
    appendFileSync(runsFile, `${JSON.stringify(line)}\n`)
  }
}
