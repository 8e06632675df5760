import type { MenuItem } from '../../../platform/desk.ts'
import {
  activeEnvironment,
  type EnvironmentEntry,
  type EnvironmentsState,
  isRemote,
  LOCAL_ID,
  whereIs,
} from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { separator } from './standard-menus.ts'

export interface ServerMenu {
  readonly places: EnvironmentsState
  /** Whether this computer is a place: not once a server of the person's own is their home. */
  readonly localPlace?: boolean
  /** The app is another computer's window, and goes nowhere else until it is one of its own again. */
  readonly isRemoteClient?: boolean
  /** Second lines, by the place's id. */
  readonly sublabels?: Readonly<Record<string, string>>
  /** My Cloud, once the person's bots live there. */
  readonly home?: { readonly origin: string; readonly onBack: () => void } | undefined
  readonly onSwitch: (id: string) => void
  readonly onForget: (id: string) => void
  readonly onConnect: () => void
  readonly onAddFromClipboard: () => void
  readonly onOrganizationSignIn: () => void
  /** Missing where no Clouds are offered. */
  readonly onAddCloud?: (() => void) | undefined
  readonly t: NativeText
}

/** The places that the person can switch to, and the ways to others. Missing when there is nowhere else to go. */
export function serverMenu(menu: ServerMenu): MenuItem | undefined {
  const items = menu.isRemoteClient
    ? [organizationItem(menu)]
    : menu.home
      ? besideHome(menu, menu.home)
      : allPlaces(menu)
  return items && { label: menu.t('native.menu.server'), items }
}

function allPlaces(menu: ServerMenu): MenuItem[] {
  const { places, localPlace = true, sublabels = {}, onAddCloud, t } = menu
  const active = activeEnvironment(places)
  const thisComputer: MenuItem = {
    kind: 'radio',
    label: t('place.local'),
    checked: !active,
    click: () => menu.onSwitch(LOCAL_ID),
  }
  return [
    ...(localPlace ? [thisComputer] : []),
    ...places.environments.map((place) => placeItem(menu, place, sublabels[place.id] || whereIs(place))),
    ...(onAddCloud ? [{ id: 'add-cloud', label: t('native.menu.addCloud'), click: onAddCloud }] : []),
    separator,
    organizationItem(menu),
    { label: t('native.menu.connectOther'), click: menu.onConnect },
    { label: t('native.menu.addFromLink'), click: menu.onAddFromClipboard },
    forgetItem(menu, active),
  ]
}

/** The servers other than the person's home. */
function besideHome(menu: ServerMenu, home: { origin: string; onBack: () => void }): MenuItem[] | undefined {
  const { places, t } = menu
  const isHome = (place: EnvironmentEntry | undefined) => isRemote(place) && place.origin === home.origin
  const others = places.environments.filter((place) => isRemote(place) && !isHome(place))
  if (others.length === 0) return undefined
  const active = activeEnvironment(places)
  const away = isHome(active) ? undefined : active
  return [
    { id: 'back-to-my-cloud', label: t('native.menu.backToMyCloud'), enabled: away !== undefined, click: home.onBack },
    separator,
    ...others.map((place) => placeItem(menu, place, whereIs(place))),
    separator,
    { label: t('native.menu.addFromLink'), click: menu.onAddFromClipboard },
    forgetItem(menu, away),
  ]
}

const organizationItem = ({ onOrganizationSignIn, t }: ServerMenu): MenuItem => ({
  id: 'organization-sign-in',
  label: t('native.menu.orgSignIn'),
  click: onOrganizationSignIn,
})

const placeItem = ({ places, onSwitch }: ServerMenu, { id, name }: EnvironmentEntry, line: string): MenuItem => ({
  kind: 'radio',
  label: `${name} — ${line}`,
  checked: id === places.activeId,
  click: () => onSwitch(id),
})

const forgetItem = ({ onForget, t }: ServerMenu, place: EnvironmentEntry | undefined): MenuItem => ({
  label: place ? t('native.menu.forgetNamed', { name: place.name }) : t('native.menu.forgetServer'),
  enabled: place !== undefined,
  click: () => place && onForget(place.id),
})
