import { isRecord } from '../../../ground/forms.ts'
import { reasonOf } from '../../../ground/steps.ts'

/** At some 50 ms each, so many stay well within the time that a lent call has. */
const MAX_PACED_CHARACTERS = 300
/** From this version on, the driver leaves time between the letters itself. */
const PACES_ITSELF = [0, 35, 0]
/** What a model can leave at the end of a text. */
const LEAKED_TAGS = new Set([
  'text',
  'parameter',
  'invoke',
  'function_calls',
  'function_call',
  'tool_use',
  'tool_call',
  'antml:parameter',
  'antml:invoke',
  'antml:function_calls',
])

interface DriverAnswer {
  readonly content?: readonly unknown[]
  readonly structuredContent?: Readonly<Record<string, unknown>>
  readonly isError?: boolean
  readonly [field: string]: unknown
}
type Arguments = Readonly<Record<string, unknown>>
type CallDriver = (name: string, asked: Arguments) => Promise<unknown>

const inDesktopScope = ({ scope, pid, window_id: window }: Arguments) =>
  scope === 'desktop' && pid === undefined && window === undefined

/** Whether this driver would send the text faster than programs on Windows read it, so that letters get lost. */
export function typesInOneBurst(platform: string, driverVersion: unknown, name: string, asked: unknown): boolean {
  if (platform !== 'win32' || name !== 'type_text' || !isOlder(driverVersion)) return false
  if (!isRecord(asked) || typeof asked.text !== 'string') return false
  if (inDesktopScope(asked)) return true
  const { delivery_mode: how, pid, window_id: window, element_token: token } = asked
  const inFront = typeof how === 'string' && how.toLowerCase() === 'foreground'
  return inFront && Number.isSafeInteger(pid) && (window !== undefined || token === undefined)
}

function isOlder(version: unknown): boolean {
  const [, ...numbers] = (typeof version === 'string' && /^(\d+)\.(\d+)\.(\d+)/.exec(version)) || []
  const differs = numbers.findIndex((number, at) => Number(number) !== PACES_ITSELF[at])
  return differs >= 0 && Number(numbers[differs]) < (PACES_ITSELF[differs] as number)
}

/** The letters as the driver types them: a line break is one, however it is written. */
export const typingUnits = (text: string): string[] => text.match(/\r\n|./gsu) ?? []

/** The driver takes closing tags off the end of a whole text. Letter by letter, it would never see them. */
export function withoutLeakedToolTags(text: string): string {
  let rest = text.trimEnd()
  for (let cut = false; ; cut = true) {
    const at = rest.lastIndexOf('</')
    const name = rest.endsWith('>') && at >= 0 ? rest.slice(at + 2, -1).toLowerCase() : ''
    const before = rest.slice(0, Math.max(at, 0)).toLowerCase()
    const isOpened = before.split(`<${name}`).some((part, index) => index > 0 && /^(>|\s|$)/.test(part))
    if (!LEAKED_TAGS.has(name) || isOpened) return cut ? rest : text
    rest = rest.slice(0, at).trimEnd()
  }
}

const said = (text: string) => [{ type: 'text', text }]
const failed = (text: string): DriverAnswer => ({ content: said(text), isError: true })

/** Types letter by letter into a window that stays in front, and answers as one call would. It never fails itself. */
export async function typeOneCharacterAtATime(callDriver: CallDriver, asked: Arguments): Promise<DriverAnswer> {
  async function call(name: string, args: Arguments): Promise<DriverAnswer> {
    try {
      const answer = await callDriver(name, args)
      return isRecord(answer) ? answer : failed(`${name} returned no result`)
    } catch (error) {
      return failed(reasonOf(error))
    }
  }
  const units = typingUnits(withoutLeakedToolTags(String(asked.text)))
  if (units.length < 2) return call('type_text', asked)
  if (units.length > MAX_PACED_CHARACTERS)
    return failed(
      `type_text was not performed: on this Windows computer, text typed in the foreground goes in one character at a time so that each one lands, and one call types at most ${MAX_PACED_CHARACTERS} characters; this text has ${units.length}. Type it in parts of at most ${MAX_PACED_CHARACTERS} characters, one type_text call after another.`,
    )

  const onDesktop = inDesktopScope(asked)
  const { pid, delivery_mode, session } = asked
  const own = session === undefined ? {} : { session }
  let into = asked.window_id
  /** The window that had the front before. */
  let giveBack = 0

  const typed = await typeAll()
  if (!onDesktop && giveBack && giveBack !== into) await bringBack(giveBack)
  return typed

  async function typeAll(): Promise<DriverAnswer> {
    let last: DriverAnswer = {}
    for (const [done, text] of units.entries()) {
      const stopped = (why: string) =>
        `Only the first ${done} of ${units.length} characters were typed; the rest were not sent. ${why}`
      if (!onDesktop && !(await holdFront(done === 0))) {
        const why =
          'The window being typed into was no longer in front, so typing stopped; someone may be using this computer. Read the field again with get_window_state before typing the rest.'
        return { ...protocolOf(last), ...failed(stopped(why)) }
      }
      const answer = await call('type_text', done === 0 ? { ...asked, text } : { ...whereFirstWent(), text })
      if (answer.isError) {
        if (done === 0) return answer
        const why =
          'Typing the next one failed. Read the field again with get_window_state before typing the rest. The failure:'
        return { ...answer, content: [...said(stopped(why)), ...(answer.content ?? [])] }
      }
      last = answer
    }
    const told = onDesktop
      ? `Typed ${units.length} character(s) into the foreground application (scope:desktop), one at a time.`
      : `✅ Typed ${units.length} char(s) on pid ${pid} via SendInput (delivery_mode:foreground), one character at a time.`
    return { ...last, content: said(told) }
  }

  /** To name the element or the point once more could move the mark in the text. */
  function whereFirstWent(): Arguments {
    if (onDesktop) return { scope: 'desktop', ...own }
    return { pid, ...(into !== undefined && { window_id: into }), delivery_mode, ...own }
  }

  /** False when something else came to the front since the last letter. That keeps it. */
  async function holdFront(isFirst: boolean): Promise<boolean> {
    const answer = await call('bring_to_front', { pid, ...(into !== undefined && { window_id: into }) })
    const told = answer.isError ? undefined : answer.structuredContent
    const [before, target] = [handleOf(told?.previous_fg_hwnd), handleOf(told?.target_hwnd)]
    if (isFirst) {
      giveBack = before
      if (into === undefined && target) into = target
      return true
    }
    if (told && before === target) return true
    if (told) giveBack = before
    return false
  }

  /** The driver doesn't do this by itself. */
  async function bringBack(window: number) {
    const { structuredContent } = await call('list_windows', {})
    const all = Array.isArray(structuredContent?.windows) ? structuredContent.windows.filter(isRecord) : []
    const owner = all.find(({ window_id: id }) => id === window)?.pid
    if (Number.isSafeInteger(owner)) await call('bring_to_front', { pid: owner, window_id: window })
  }
}

const handleOf = (written: unknown) =>
  typeof written === 'string' && /^0x[0-9a-f]+$/i.test(written) ? Number(written) : 0

const protocolOf = ({ content: _, structuredContent: __, isError: ___, ...protocol }: DriverAnswer) => protocol
