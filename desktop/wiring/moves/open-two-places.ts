import * as v from 'valibot'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { cleaner } from '../../ground/forms.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { isRemote } from '../../ground/saved-places/environments.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { createHomeHere } from '../../moves/one-home/home-here.ts'
import { createKeepChoice } from '../../moves/one-home/keep-choice.ts'
import { moveFile } from '../../moves/one-home/move-file.ts'
import { aboutPhase, decidesHome, phaseIn } from '../../moves/one-home/phases.ts'
import type { OwnHome } from '../../moves/own-home/own-home.ts'
import { createAskPlace } from '../../places/two-places/ask-place.ts'
import { createLastReads } from '../../places/two-places/last-reads.ts'
import { createTeamPlaces } from '../../places/two-places/team-places.ts'
import { createTwoPlaces, type OtherPlace } from '../../places/two-places/two-places.ts'
import type { Everywhere } from '../everywhere.ts'

const description = cleaner(v.object({ label: v.pipe(v.string(), v.trim(), v.nonEmpty()) }))

export interface TwoPlacesNeeds extends Everywhere {
  readonly ownHome: Pick<OwnHome, 'owns' | 'identity' | 'offers' | 'start' | 'active' | 'origin' | 'refresh'>
}

/** Which places the person has besides this computer, and where this computer's own bots are. */
export function openTwoPlaces({
  path,
  places: saved,
  cookieRequests: { fetch },
  localServer,
  switching: { clean },
  account,
  ownHome,
  changed,
  t,
  log,
}: TwoPlacesNeeds & { readonly changed: () => void }) {
  const toCloud = moveFile({ path: path('one-home.json'), log })
  const keep = moveFile({ path: path('one-home-keep.json'), log })
  const lastReads = createLastReads({ file: jsonFile(path('two-places-read.json')), now: Date.now })

  /** Another workspace would speak for this computer, and hear where the person's bots live. */
  const request = clean.realCopy(localServer.request)
  const computer = createAskPlace({ name: t('rail.thisComputer'), fetch: request })
  const local = createHomeHere({ request, holding: clean.holding })
  let label: string | undefined

  const teams = createTeamPlaces({
    teams: () =>
      (account.client()?.state().teams ?? []).map(({ id, name, machine }) => ({ id, name, origin: machine?.origin })),
    fetch,
    file: jsonFile(path('team-places.json')),
  })

  /** Nothing while a journal can't be read. */
  function home() {
    try {
      const phase = phaseIn(toCloud.read())
      if (ownHome.origin() !== undefined || (phase && aboutPhase(phase).away)) return 'away'
      return ownHome.active() || decidesHome(phase) ? 'moving' : 'here'
    } catch {
      return undefined
    }
  }
  /** My Cloud then only holds the conversations of bots that run here. */
  const keepsHere = () => home() !== 'away' && createKeepChoice({ file: keep }).on()

  function myCloud(): readonly OtherPlace[] {
    const origin = account.myCloud()
    if (!origin || keepsHere()) return []
    const { asleep } = account.gate
    const name = t('cloudSetup.myCloud')
    const headers = { origin, ...BACKGROUND_HEADERS }
    const cloud = createAskPlace({ name, origin, fetch, credentials: 'include', headers })
    // One that sleeps is never asked: that would wake it.
    const isAwake = async () => !asleep() && (await account.powerChecked()) && !asleep()
    return [
      {
        ...{ key: `cloud:${origin}`, name, kind: 'cloud' },
        read: async () => ((await isAwake()) ? cloud.bots() : null),
        ...(!asleep() && {
          async tell(told) {
            if (!(await isAwake())) throw new Error(`${name} is asleep`)
            await cloud.tell(told)
          },
        }),
      },
    ]
  }

  const servers = (): readonly OtherPlace[] =>
    saved
      .current()
      .environments.filter(isRemote)
      .filter(ownHome.owns)
      .map((place) => {
        const { id, origin, name } = place
        const identity = ownHome.identity(place)
        const server = createAskPlace({ name, origin, identity, fetch, credentials: 'include', headers: { origin } })
        return {
          ...{ key: `server:${origin}`, name, kind: 'server', read: server.bots, tell: server.tell },
          ...(ownHome.offers(place) && { bring: () => ownHome.start(id) }),
        }
      })

  /** Nothing while the saved sign-in isn't read. */
  function whoIsSignedIn() {
    const state = account.client()?.state()
    if (!state) return account.isRestored() ? { id: null, signedOut: false } : undefined
    if (['restoring', 'restore-failed'].includes(state.message ?? '')) return undefined
    if (state.status === 'signed-out') return { id: null, signedOut: true }
    const id = state.account?.id ?? null
    return id === null && state.status === 'connecting' ? undefined : { id, signedOut: false }
  }

  const all = () => [...myCloud(), ...servers(), ...teams()]
  const two = createTwoPlaces({
    here: {
      async bots() {
        if (home() === 'away') return null
        const bots = await computer.bots()
        if (!bots) throw new Error('no answer')
        return bots
      },
      async name() {
        label ??= description(await local.json(DESCRIPTOR))?.label
        return label ?? null
      },
      tell: computer.tell,
    },
    places: all,
    home,
    account: whoIsSignedIn,
    dismissed: jsonFile(path('two-places.json')),
    lastReads,
    changed,
    t,
    log,
  })
  let seen = ''
  async function refresh(how?: { readonly force: boolean }) {
    // A server that has yet to say whose it is would be told of as gone.
    await ownHome.refresh()
    const who = whoIsSignedIn()
    if (who && keepsHere()) lastReads.forgetCloud(who.id ?? '')
    return two.refresh(how)
  }

  return {
    ...two,
    refresh,
    /** Looks at once when a place came, went or woke, or when a move began or ended. */
    async look() {
      await ownHome.refresh()
      const now = JSON.stringify([home(), all().map(({ key, bring, tell }) => [key, Boolean(bring), Boolean(tell)])])
      const force = now !== seen
      seen = now
      await refresh({ force })
    },
  }
}
