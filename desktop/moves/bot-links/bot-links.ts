import { asleepAnswer } from '../../cloud/clouds/power-gate.ts'
import type { Clock } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { linkedAddress } from '../../ground/place-key.ts'
import type { Fetch } from '../../ground/requests.ts'
import type { EnvironmentEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf, runSteps, type Step } from '../../ground/steps.ts'
import type { CommandsBetween } from '../../places/places-together/command-switches.ts'
import type { BotHome, OwnServers, ServerKey } from '../../places/places-together/listed-bots.ts'
import type { PlaceLink } from '../../places/places-together/together-facts.ts'
import type { Tunnels } from '../../places/places-together/way-to-server.ts'
import { createCloudLink, isOtherAccount, type Look } from './cloud-link.ts'
import { createCloudWord } from './cloud-word.ts'
import { createCommandsBetween } from './commands-between.ts'
import type { LinkConsent } from './link-consent.ts'
import { createOwnServerLinks } from './own-server-links.ts'
import { type CloudOfLinks, createServerCloudLinks } from './server-cloud-links.ts'
import { type LinkState, openThisServer } from './this-server.ts'

const LOOK_EVERY_MS = 60_000

interface Needs {
  /** Asks this computer's server, as its owner, by a route. */
  readonly local: Fetch
  readonly fetch: Fetch
  /** With the window's sign-ins. */
  readonly cookieFetch: Fetch

  readonly cloud: () => CloudOfLinks
  readonly cloudName: () => string
  /** Changes with each new word of the hosted service about My Cloud's sleep. */
  readonly since: () => number | undefined
  /** Asks the service about it anew. False when it doesn't answer. */
  readonly powerChecked: () => Promise<boolean>
  /** My Cloud said that it is going to sleep. */
  readonly napped: () => void
  /** It answered work that a person waited for, after that. */
  readonly proved: () => void

  /** The person's one switch is on, and there are places to link. */
  readonly wanted: () => boolean
  /** The switch is off. One that can't be read isn't. */
  readonly switchedOff: () => boolean
  /** What the person chose themselves, if they did. */
  readonly chosen: () => boolean | undefined

  readonly own: Pick<OwnServers, 'places' | 'place' | 'isRead' | 'isDropped'>
  readonly environments: () => readonly EnvironmentEntry[]
  readonly tunnel: Tunnels
  /** Whom this computer was lent to at a saved server, if it was. */
  readonly lentAs: (entryId: string) => string | undefined
  /** The person's word on each server. */
  readonly consent: LinkConsent
  /** The links between servers and My Cloud that were made from here. */
  readonly file: JsonFile

  /** Bots have other addresses now, or a link stands differently. */
  readonly changed: () => void
  /** How long a launch is left alone. */
  readonly quietMs: number
  /** Tells the time of day: this computer's server goes by the same. */
  readonly clock: Clock
  readonly log: Log
}
export type BotLinks = ReturnType<typeof createBotLinks>

/**
 * Links the bots of this computer, of My Cloud and of the person's own servers, so that they hand each other work without
 * anybody typing a code. The servers hold the links and use them; the app makes and ends them, as one switch says.
 */
export function createBotLinks(given: Needs) {
  const needs = { ...given, fetch: hearingSleep(given.fetch), cookieFetch: hearingSleep(given.cookieFetch) }
  const { local, cloud, wanted, switchedOff, chosen, own, clock, log } = needs
  const { awakeNow, asleepSince } = createCloudWord(needs)
  const cloudLink = createCloudLink({ ...needs, awakeNow, noted: note })
  const servers = createOwnServerLinks({ ...needs, look: () => void look() })
  const serverClouds = createServerCloudLinks({
    ...needs,
    awake: awakeNow,
    isDropped: own.isDropped,
    mayLinkCloud: servers.mayLinkCloud,
  })
  const between = createCommandsBetween({
    ...needs,
    servers: servers.ready,
    cloudOf: serverClouds.status,
    cloudId: () => linkedTo()?.id,
    awake: needs.powerChecked,
  })

  let here = openThisServer({ local, clock })
  let known: LinkState | undefined
  /** The places by which bots are addressed, as the list last heard. */
  let addressed = '[]'
  let statuses = ''
  /** What the account of the last look had chosen. */
  let before: { readonly account: string | undefined; readonly isChosen: boolean } | undefined
  let heardNapAt = Number.NEGATIVE_INFINITY
  let heardProofAt = Number.NEGATIVE_INFINITY
  let looking: Promise<void> | undefined
  let callOff = () => {}
  let isClosed = false

  /** My Cloud's word that it goes to sleep holds back all that would wake it, whoever asked. */
  function hearingSleep(fetch: Fetch): Fetch {
    return async (url, init) => {
      const answer = await fetch(url, init)
      if (asleepAnswer(answer) && new URL(url).origin === given.cloud().origin) given.napped()
      return answer
    }
  }

  const tell = (name: string, run: () => void) => runSteps([{ name: `bot link: ${name}`, run }], log)

  /** My Cloud, while the link to it is this account's and leads to its present address. */
  function linkedTo() {
    const mine = cloud()
    const isMine = known?.on && known.role === 'dialer' && known.origin !== undefined && known.origin === mine.origin
    return isMine && !mine.signedOut && !isOtherAccount(known ?? {}, mine) ? known?.peer : undefined
  }
  function note(state: LinkState) {
    known = state
    const next = JSON.stringify([linkedTo()?.id, here.known()?.id])
    if (next === addressed) return
    addressed = next
    tell('new addresses', needs.changed)
  }

  /** What My Cloud itself said counts before anybody reads how it is. */
  function hearCloud({ cloudAsleepAt, answeredAt }: LinkState) {
    if (cloudAsleepAt > heardNapAt) {
      heardNapAt = cloudAsleepAt
      tell('My Cloud goes to sleep', needs.napped)
    }
    if (answeredAt > heardNapAt && answeredAt > heardProofAt) {
      heardProofAt = answeredAt
      tell('My Cloud is awake', needs.proved)
    }
  }

  /** Whether servers should link My Cloud. A moment without My Cloud is no reason to end anything. */
  function serversLinkCloud(): boolean | undefined {
    if (switchedOff()) return false
    const { together, list } = servers.offered()
    if ((!wanted() && !cloud().signedOut) || together === undefined) return undefined
    return together && list
  }

  /** In this order: My Cloud's link waits for no server. */
  const steps: readonly Step<[Look]>[] = [
    {
      name: 'My Cloud',
      async run(look) {
        isIdle = await cloudLink.reconcile(look)
      },
    },
    {
      name: 'servers',
      async run({ state, here, justOn }) {
        if (justOn) servers.retryNow()
        linkedBefore = servers.ready()
        await servers.reconcile(state, here)
      },
    },
    {
      name: 'servers and My Cloud',
      run: ({ asleepSince, justOn }) =>
        serverClouds.reconcile({
          isOn: serversLinkCloud,
          servers: servers.ready(),
          linkedBefore,
          unlinked: servers.ended(),
          heardAt: asleepSince,
          justOn,
        }),
    },
    {
      name: 'Settings',
      run() {
        const said = servers.said() + serverClouds.said()
        if (said === statuses) return
        statuses = said
        needs.changed()
      },
    },
  ]
  let isIdle = false
  let linkedBefore = servers.ready()

  async function lookAtAll() {
    const server = here
    isIdle = false
    let state: LinkState
    try {
      state = await server.links()
      if (state.on) await server.identity()
    } catch {
      return // It starts, or stops: the next look finds it.
    }
    note(state)
    hearCloud(state)
    const mine = cloud()
    const off = switchedOff()
    const isChosen = chosen() === true
    const justOn = before?.account === mine.account && before?.isChosen === false && isChosen && !off
    before = { account: mine.account, isChosen }
    const look: Look = { state, here: server, cloud: mine, off, justOn, asleepSince: asleepSince() }
    for (const { run } of steps) {
      try {
        await run(look)
      } catch (error) {
        log(`bot link: ${reasonOf(error)}`)
      }
      if (server !== here) return
    }
  }

  /** Looks at all links now, or joins the look under way. Never fails. */
  function look(): Promise<void> {
    callOff()
    looking ??= lookAtAll().finally(() => {
      looking = undefined
      const isDone = isIdle && !servers.any() && !serverClouds.any()
      if (!isDone && !isClosed) callOff = clock.after(LOOK_EVERY_MS, look)
    })
    return looking
  }

  /** Sees everything as it is by now, which a look under way may not. */
  async function lookAnew() {
    await looking
    await look()
  }

  const isOffered = () => servers.offered().together === true && servers.offered().list === true
  void look()

  return {
    look,
    lookAnew,
    /** Another server runs on this computer, or the same one again. What was under way for the one before stops. */
    serverChanged() {
      here.end()
      here = openThisServer({ local, clock })
      known = undefined
      addressed = '[]'
      cloudLink.startOver()
      tell('another server', needs.changed)
      return lookAnew()
    },
    /** How the bots of one place are addressed from the other. Nothing while they aren't linked. */
    addressing(home: BotHome): ((botId: string) => string) | undefined {
      const peer = linkedTo()
      const place = home === 'cloud' ? peer : here.known()
      return peer && place && ((botId) => linkedAddress(place.id, botId))
    },
    /** How a server is linked, for Settings. */
    placeLink(key: ServerKey, environmentId: string): PlaceLink | undefined {
      if (!isOffered()) return undefined
      const link = servers.status(key)
      const status = serverClouds.status(environmentId)
      if (link !== 'linked' || !status) return { link }
      const { on, online, asleep, needsPairing, why = 'pairing' } = status
      if (!on) return { link, cloud: why }
      return { link, cloud: needsPairing ? 'pairing' : asleep ? 'asleep' : online ? 'linked' : 'offline' }
    },
    /** The switches for commands between My Cloud and servers, while every place works together. */
    commands: (): CommandsBetween | undefined => (isOffered() ? between : undefined),
    tunnelsChanged: servers.tunnelsChanged,
    close() {
      isClosed = true
      callOff()
    },
  }
}
