import type { MenuItem } from '../../../platform/desk.ts'
import type { SwitcherOptions } from '../../app/menus/place-switcher.ts'
import { separator } from '../../app/menus/standard-menus.ts'
import {
  activeEnvironment,
  type EnvironmentEntry,
  type EnvironmentsState,
  inPlaceOrder,
  isRemote,
  LOCAL_ID,
  listedPlace,
  teamRoleLabel,
  whereIs,
} from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'

interface PlaceRows extends SwitcherOptions {
  /** My Cloud's, once the person's bots live there: the menu then offers whole places only. */
  readonly homeOrigin: string | undefined
  /** Which side has which bots. */
  readonly placesLine: string | undefined
  /** Puts a place's status beside its name, where menus have no second lines. */
  readonly foldSublabels: boolean
  readonly t: NativeText
}

/** The switcher's rows, from the saved places alone. */
export function placeRows(state: EnvironmentsState, menu: PlaceRows): MenuItem[] {
  const rows = menu.homeOrigin ? besideHome(state, menu) : allPlaces(state, menu)
  if (!menu.foldSublabels) return rows
  // Also while the menu doesn't offer this computer, nobody else is it.
  const named = [...rows, { label: menu.t('place.local') }]
  return rows.map((row) => {
    const place = state.environments.find(({ id }) => row.id === rowId(id))
    const others = named.filter((other) => other !== row)
    return place && !isClear(row, others) ? { ...row, label: `${row.label} · ${whereIs(place)}` } : row
  })
}

/**
 * Whether its name tells which place it is. A server calls itself whatever it likes, "This computer" for one, or by signs
 * that nobody sees.
 */
const isClear = (row: MenuItem, others: readonly MenuItem[]) =>
  seenOf(row) !== '' && !others.some((other) => seenOf(other) === seenOf(row))

/** What leaves ink on the screen. Among the symbols, one is blank. */
const seenOf = ({ label = '' }: MenuItem) => label.replace(/[\p{Z}\p{C}\p{Default_Ignorable_Code_Point}\u2800]/gu, '')

const rowId = (place: string) => `workspace-${place}`

function allPlaces(state: EnvironmentsState, menu: PlaceRows): MenuItem[] {
  const { placesLine, localPlace, onConnect, t } = menu
  const active = activeEnvironment(state)
  const thisComputer: MenuItem = {
    id: 'workspace-local',
    kind: 'radio',
    label: t('place.local'),
    checked: !active && !showsWorkspace(menu),
    ...dot(menu, state.localColor),
    click: () => menu.onSwitch(LOCAL_ID),
  }
  return [
    ...(placesLine ? [{ id: 'workspace-places', label: placesLine, enabled: false }, separator] : []),
    ...(localPlace ? [thisComputer] : []),
    ...workspaceRows(menu),
    ...inPlaceOrder(state.environments).map((entry) => placeRow(menu, entry, entry === active)),
    ...addCloud(menu),
    separator,
    ...newWorkspace(menu),
    { id: 'workspace-connect', label: t('native.menu.connectOther'), click: onConnect },
    ...forget(menu, active),
  ]
}

function besideHome(state: EnvironmentsState, menu: PlaceRows): MenuItem[] {
  const { homeOrigin } = menu
  const active = activeEnvironment(state)
  const away = isRemote(active) && active.origin === homeOrigin ? undefined : active
  const fresh = newWorkspace(menu)
  const gone = forget(menu, away)
  return [
    ...workspaceRows(menu),
    ...inPlaceOrder(state.environments.filter(isRemote), homeOrigin).map((entry) =>
      placeRow(menu, entry, entry === active && !showsWorkspace(menu)),
    ),
    ...(fresh.length > 0 ? [separator, ...fresh] : []),
    ...(gone.length > 0 ? [separator, ...gone] : []),
  ]
}

const showsWorkspace = ({ locals }: PlaceRows) => locals.some(({ shown }) => shown)

const workspaceRows = ({ locals, onLocal }: PlaceRows): MenuItem[] =>
  locals.map(({ id, label, shown }) => ({
    id: `workspace-local-${id}`,
    kind: 'radio',
    label,
    checked: shown,
    click: () => onLocal(id),
  }))

function placeRow(menu: PlaceRows, entry: EnvironmentEntry, checked: boolean): MenuItem {
  const { id, name, color } = entry
  const status = menu.sublabels[id] ?? (isRemote(entry) && entry.team && teamRoleLabel(entry.team.role, menu.t))
  return {
    id: rowId(id),
    kind: 'radio',
    label: menu.foldSublabels && status ? `${name} · ${status}` : name,
    sublabel: status || whereIs(entry),
    checked,
    ...dot(menu, color),
    click: () => menu.onSwitch(id),
  }
}

function dot({ iconFor }: PlaceRows, color: string | undefined): Pick<MenuItem, 'icon'> {
  const icon = color && iconFor(color)
  return icon ? { icon } : {}
}

function addCloud({ onAddCloud, t }: PlaceRows): MenuItem[] {
  if (!onAddCloud) return []
  const sublabel = t('native.switcher.addCloudSub')
  return [{ id: 'workspace-add-cloud', label: t('native.menu.addCloud'), sublabel, click: onAddCloud }]
}

const newWorkspace = ({ onNewLocal, t }: PlaceRows): MenuItem[] =>
  onNewLocal ? [{ id: 'workspace-new-local', label: t('native.menu.newLocal'), click: onNewLocal }] : []

/** The hosted service lists some places, and takes them away itself. */
function forget({ onForget, t }: PlaceRows, place: EnvironmentEntry | undefined): MenuItem[] {
  if (!place || listedPlace(place)) return []
  const label = t('native.switcher.forgetNamed', { name: place.name })
  return [{ id: 'workspace-forget', label, click: () => onForget(place.id) }]
}
