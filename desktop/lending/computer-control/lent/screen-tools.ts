import { isRecord } from '../../../ground/forms.ts'

type Form = (value: unknown) => boolean
type Forms = Readonly<Record<string, Form>>

const MAX_ADDRESS = 2_048
const MAX_NAME = 100

const text =
  (max: number): Form =>
  (value) =>
    typeof value === 'string' && value.length <= max
const oneOf =
  (...options: readonly string[]): Form =>
  (value) =>
    options.includes(value as string)
const listOf =
  (max: number, form: Form): Form =>
  (value) =>
    Array.isArray(value) && value.length <= max && value.every(form)
const address =
  (...schemes: readonly string[]): Form =>
  (value) =>
    text(MAX_ADDRESS)(value) && schemes.includes(URL.parse(value as string)?.protocol ?? '')

const id = text(200)
const label = text(1_000)
const content = text(20_000)
const integer: Form = Number.isSafeInteger
const number: Form = Number.isFinite
const yesNo: Form = (value) => typeof value === 'boolean'
const keys = listOf(20, text(100))
const delivery = oneOf('background', 'foreground')
const scope = oneOf('window', 'desktop')
const button = oneOf('left', 'right', 'middle')
const route = oneOf('trusted', 'dom_event')

const window = { pid: integer, window_id: integer }
const session = { session: id }
const point = { x: number, y: number }
const element = { ...window, ...session, element_token: id }
const tab = { target_id: id, tab_id: id, ...session }

/**
 * What bots elsewhere may have the driver do here, and with which arguments. None of them names a file, a command or a port,
 * and whatever a newer driver brings is not lent before it stands here.
 */
export const LENT_SCREEN_ARGUMENTS: ReadonlyMap<string, Forms> = new Map<string, Forms>([
  ['bring_to_front', window],
  [
    'click',
    {
      ...element,
      ...point,
      action: oneOf('press', 'show_menu', 'pick', 'confirm', 'cancel', 'open'),
      button,
      count: integer,
      delivery_mode: delivery,
      from_zoom: yesNo,
      modifier: keys,
      scope,
    },
  ],
  ['double_click', { ...element, ...point, delivery_mode: delivery }],
  ['right_click', { ...element, ...point, delivery_mode: delivery, modifier: keys }],
  [
    'drag',
    {
      ...window,
      ...session,
      button,
      delivery_mode: delivery,
      duration_ms: integer,
      from_x: number,
      from_y: number,
      from_zoom: yesNo,
      modifier: keys,
      scope,
      steps: integer,
      to_x: number,
      to_y: number,
    },
  ],
  [
    'scroll',
    {
      ...element,
      ...point,
      amount: integer,
      by: oneOf('line', 'page'),
      delivery_mode: delivery,
      direction: oneOf('up', 'down', 'left', 'right'),
      scope,
    },
  ],
  ['move_cursor', { ...point, cursor_id: id, scope, ...session }],
  ['hotkey', { ...window, ...session, ...point, delivery_mode: delivery, keys, scope }],
  ['press_key', { ...element, ...point, delivery_mode: delivery, key: id, modifiers: keys, scope }],
  ['type_text', { ...element, ...point, delay_ms: integer, delivery_mode: delivery, scope, text: content }],
  ['set_value', { ...element, value: content }],
  [
    'launch_app',
    {
      bundle_id: id,
      name: id,
      creates_new_application_instance: yesNo,
      // A file or a scheme of some program's own would start that program.
      urls: listOf(10, address('http:', 'https:')),
    },
  ],
  ['list_apps', {}],
  ['list_windows', { on_screen_only: yesNo, pid: integer }],
  [
    'get_window_state',
    {
      ...window,
      ...session,
      capture_mode: oneOf('ax', 'vision'),
      include_screenshot: yesNo,
      max_depth: integer,
      max_elements: integer,
      query: label,
    },
  ],
  ['get_accessibility_tree', {}],
  ['get_desktop_state', session],
  ['get_screen_size', session],
  ['get_cursor_position', session],
  ['zoom', { ...window, x1: number, y1: number, x2: number, y2: number }],
  ['start_session', { ...session, capture_scope: oneOf('auto', 'window', 'desktop') }],
  ['end_session', session],
  ['get_agent_cursor_state', session],
  ['set_agent_cursor_enabled', { ...session, enabled: yesNo }],
  [
    'set_agent_cursor_motion',
    {
      ...session,
      arc_flow: number,
      arc_size: number,
      dwell_after_click_ms: number,
      end_handle: number,
      glide_duration_ms: number,
      idle_hide_ms: number,
      spring: number,
      start_handle: number,
      turn_radius: number,
    },
  ],
  ['browser_click', { ...tab, ...point, input_route: route, ref: id }],
  ['browser_type', { ...tab, mode: oneOf('insert_text', 'keystrokes'), ref: id, text: content }],
  ['browser_navigate', { ...tab, url: address('http:', 'https:', 'about:') }],
  [
    'browser_pointer',
    {
      ...tab,
      ...point,
      action: oneOf('hover', 'right_click', 'double_click', 'scroll', 'drag'),
      delta_x: number,
      delta_y: number,
      destination_ref: id,
      input_route: route,
      ref: id,
      to_x: number,
      to_y: number,
    },
  ],
  [
    'browser_dialog',
    {
      ...tab,
      action: oneOf('inspect', 'accept', 'dismiss'),
      delivery_mode: delivery,
      dialog_id: id,
      prompt_text: content,
    },
  ],
  [
    'get_browser_state',
    {
      ...window,
      ...tab,
      continuation: label,
      include_screenshot: yesNo,
      query: label,
      scope_ref: id,
      snapshot_format: oneOf('dom_refs_v1', 'semantic_v2'),
    },
  ],
])

/** What of a call goes on to the driver, or why none of it does. */
export function lentScreenArguments(
  name: unknown,
  asked: unknown = {},
): { readonly arguments: Readonly<Record<string, unknown>> } | { readonly error: string } {
  const forms = typeof name === 'string' ? LENT_SCREEN_ARGUMENTS.get(name) : undefined
  if (!forms) return { error: `${String(name).slice(0, MAX_NAME)} is not part of lent apps and screen` }
  if (!isRecord(asked)) return { error: 'Tool arguments must be an object' }
  for (const [key, value] of Object.entries(asked)) {
    const form = Object.hasOwn(forms, key) ? forms[key] : undefined
    if (!form) return { error: `${name}: ${key.slice(0, MAX_NAME)} is not allowed on a lent screen` }
    if (!form(value)) return { error: `${name}: ${key} has a value a lent screen does not accept` }
  }
  return { arguments: { ...asked } }
}

/** The driver's list of its tools, as far as they are lent. */
export function lentScreenToolListing(tools: unknown): Readonly<Record<string, unknown>>[] {
  if (!Array.isArray(tools)) return []
  return tools.filter(isRecord).flatMap((tool) => {
    const forms = typeof tool.name === 'string' ? LENT_SCREEN_ARGUMENTS.get(tool.name) : undefined
    return forms ? [{ ...tool, inputSchema: lentSchema(tool.inputSchema, forms) }] : []
  })
}

function lentSchema(given: unknown, forms: Forms) {
  const schema = isRecord(given) ? given : {}
  const isLent = (name: unknown) => typeof name === 'string' && Object.hasOwn(forms, name)
  const properties = isRecord(schema.properties) ? schema.properties : {}
  return {
    ...schema,
    type: 'object',
    properties: Object.fromEntries(Object.entries(properties).filter(([name]) => isLent(name))),
    ...(Array.isArray(schema.required) && { required: schema.required.filter(isLent) }),
    additionalProperties: false,
  }
}
