import type { Hub, Sender } from '../../../platform/hub.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { LOCAL_ID } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { answerRows } from '../../pages/senders/channel-rows.ts'
import { isLocalSender } from '../../pages/senders/local-origin.ts'
import type { LocalProfiles } from '../../this-computer/workspaces/local-profiles.ts'
import { profilePlace } from '../../this-computer/workspaces/switcher-workspaces.ts'
import type { PlaceSwitch, Stale } from '../switching/place-switch.ts'
import { asPageSees, type Circle, isCircle, PENDING } from './circle.ts'
import { type RailAskers, taking, text } from './rail-askers.ts'

/** What the rail's ＋ offers now. */
export interface AddChoices {
  readonly cloud: boolean
  readonly link: boolean
  readonly address: boolean
  readonly account?: boolean
  readonly organization: boolean
}

/** The ways to a place. Each does nothing once a newer click has come, and tells the person when it fails. */
export interface WaysToPlaces {
  place(id: string, stale: Stale): unknown
  workspace(id: string, stale: Stale): unknown
  /** Where the bots of the account in use live. */
  home(id: string, stale: Stale): unknown
  /** A Cloud that is still being made, or has only just been: its own screen. */
  cloud(id: string, stale: Stale): unknown
}

interface Needs {
  readonly hub: Pick<Hub, 'answer'>
  readonly askers: RailAskers
  readonly circles: () => readonly Circle[]
  readonly choices: () => AddChoices
  /** What else the app's own pages read of the person's account. */
  readonly purchase: () => unknown
  /** Whether the rail stands beside the window's page. */
  readonly beside: () => boolean
  readonly clicks: Pick<PlaceSwitch<unknown>, 'ask' | 'target'>
  readonly open: WaysToPlaces
  readonly workspaces: Pick<LocalProfiles, 'creatable' | 'create' | 'rename' | 'recolor' | 'remove'>
  /** Forgets a saved server, whose removal the page has asked about. */
  readonly forget: (id: string) => Promise<unknown>
  /** False for a name with nothing in it. */
  readonly rename: (id: string, name: string) => boolean
  /** Takes a Cloud off the person's list; missing where nobody can be signed in. */
  readonly removeCloud: () => ((cloudId: string) => Promise<{ readonly outcome: string }>) | undefined
  /** Puts another account in use; missing where there is only one. */
  readonly switchAccount?: (id: string) => Promise<{ readonly outcome: string; readonly email?: string }>
  /** Settles once no account makes way for another. */
  readonly accountHandedOver?: () => Promise<unknown>
  /** Makes a server the home of this computer's bots. */
  readonly makeHome?: (id: string) => unknown
  /** The pages that read the places. */
  readonly pages: () => readonly (Pick<AppWindow['page'], 'alive' | 'send'> | undefined)[]
  readonly t: NativeText
  readonly log: (line: string) => void
}

/** Only the rail has a ＋. Any other page learns whether the rail stands beside it. */
const NOTHING_TO_ADD: AddChoices = { cloud: false, link: false, address: false, organization: false }

/**
 * What the rail's page, and in part this computer's, may ask. A page names a circle by its id alone: what may be done
 * with it, and to which Cloud or account, the list here says.
 */
export function installRailChannels(needs: Needs) {
  const { hub, askers, circles, beside, clicks, open, workspaces, switchAccount, makeHome, t, log } = needs
  const { isRail, anyPage, ownPages, menus } = askers
  let told = ''

  const choices = () => ({ ...needs.choices(), local: workspaces.creatable() })

  function find(id: string, fits: (circle: Circle) => unknown, refusal = 'native.places.noLongerHere'): Circle {
    const found = circles().find((circle) => isCircle(circle, id) && fits(circle))
    if (!found) throw new Error(t(refusal))
    return found
  }
  const workspaceOf = (id: string) => find(id, ({ profile, account }) => profile && !account).profile as string

  /** The rail has all circles, and this computer's own page those that are on this computer. */
  const listedTo =
    (from: Sender) =>
    ({ kind }: Circle) =>
      isRail(from) || (kind === 'computer' && isLocalSender(from))

  function places(from: Sender) {
    const places = circles().filter(listedTo(from)).map(asPageSees)
    if (!isRail(from)) return { places, add: NOTHING_TO_ADD, ...(beside() && { beside: true }) }
    const switching = clicks.target()
    return { places, add: choices(), ...(switching && { switching }) }
  }

  const click = (clicked: Circle) =>
    clicks.ask(clicked.id, async (stale) => {
      const isOfAccount = clicked.kind !== 'computer' && !clicked.forget
      if (isOfAccount) await needs.accountHandedOver?.()
      if (stale()) return undefined
      // Only now is it known whether another account has to be in use for it.
      const circle = circles().find((one) => isCircle(one, clicked.id) && one.opens) ?? clicked
      return circle.account ? switchTo(circle, circle.account, stale) : go(circle, stale)
    })

  function go({ id, profile, cloudId = '' }: Circle, stale: Stale) {
    if (id.startsWith(PENDING)) return open.cloud(cloudId, stale)
    return profile ? open.workspace(profile, stale) : open.place(id, stale)
  }

  async function switchTo({ id }: Circle, account: string, stale: Stale) {
    if (!switchAccount) throw new Error(t('native.places.noLongerHere'))
    const { outcome, email } = await switchAccount(account)
    if (outcome !== 'switched') return { outcome, ...(email && { email }) }
    // The place is now one of the account in use. A row that stood for the account itself is gone.
    const own = circles().find((circle) => isCircle(circle, id) && circle.opens && !circle.account)
    if (!stale()) await (own ? go(own, stale) : open.home(id, stale))
    return { outcome }
  }

  /** The page can't name it: this computer, or its own workspace once the person's home is elsewhere. */
  function thisComputer() {
    const here = circles().find(({ kind, opens, account, named }) => kind === 'computer' && opens && !account && !named)
    return here ? click(here) : clicks.ask(LOCAL_ID, (stale) => open.place(LOCAL_ID, stale))
  }

  async function remove(circle: string) {
    const { id, forget, cloudId } = find(circle, ({ removable, ...of }) => removable && (of.cloudId || of.forget))
    if (forget) return { outcome: (await needs.forget(id)) === false ? 'failed' : 'removed' }
    const { outcome } = (await needs.removeCloud()?.(cloudId as string)) ?? { outcome: 'unsupported' }
    return { outcome }
  }

  function rename(circle: string, name: string) {
    const { id } = find(circle, ({ renames }) => renames)
    try {
      return { outcome: needs.rename(id, name) ? 'saved' : 'name' }
    } catch (error) {
      log(`rail: ${id} keeps its name (${reasonOf(error)})`)
      return { outcome: 'failed' }
    }
  }

  function newWorkspace(name: string, color: string) {
    if (!workspaces.creatable()) throw new Error(t('native.places.cannotAdd'))
    const made = workspaces.create({ name, color: color || null })
    // The page has its answer first: opening replaces it.
    if (made.outcome === 'made')
      setImmediate(() => void clicks.ask(profilePlace(made.id), (stale) => open.workspace(made.id, stale)))
    return made
  }

  function editWorkspace(circle: string, { name, color }: { readonly name?: unknown; readonly color?: unknown }) {
    const id = workspaceOf(circle)
    if (typeof name === 'string') return workspaces.rename(id, name)
    if (color === undefined) throw new Error(t('native.places.noLongerHere'))
    return workspaces.recolor(id, color === null ? null : text(color))
  }

  function moveHome(circle: string) {
    const { id } = find(circle, (of) => of.makeHome && makeHome, 'native.home.notAvailable')
    return makeHome?.(id)
  }

  answerRows(hub, [
    { channel: 'workspaces:places', guard: anyPage, answer: places },
    { channel: 'workspaces:this-computer', guard: anyPage, answer: thisComputer },
    {
      channel: 'workspaces:open',
      guard: ownPages,
      answer: (from, id) => click(find(text(id), (circle) => circle.opens && listedTo(from)(circle))),
    },
    { channel: 'workspaces:remove', guard: menus, answer: taking([text], remove) },
    { channel: 'workspaces:rename', guard: menus, answer: taking([text, text], rename) },
    { channel: 'workspaces:local-new', guard: ownPages, answer: taking([text, text], newWorkspace) },
    { channel: 'workspaces:local-edit', guard: menus, answer: taking([text, Object], editWorkspace) },
    {
      channel: 'workspaces:local-remove',
      guard: menus,
      answer: taking([text], (id) => workspaces.remove(workspaceOf(id))),
    },
    { channel: 'workspaces:make-home', guard: ownPages, answer: taking([text], moveHome) },
    {
      channel: 'workspaces:home-offers',
      guard: ownPages,
      answer: () => (makeHome ? circles().flatMap((circle) => (circle.makeHome ? [circle.id] : [])) : []),
    },
  ])

  return {
    /** Something that the places are made from may have changed. The pages hear of it only when they would read it. */
    changed() {
      const now = JSON.stringify([circles(), choices(), needs.purchase(), beside(), clicks.target()])
      if (now === told) return
      told = now
      for (const page of needs.pages()) if (page?.alive()) page.send('workspaces:changed')
    },
  }
}
