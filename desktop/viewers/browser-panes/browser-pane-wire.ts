import * as v from 'valibot'
import { isRecord } from '../../ground/forms.ts'
import { isPaneMessage } from './pane-message.ts'

/**
 * What the app and its server say to each other about the bots' browsers. The server drives them by the engine's debugging
 * protocol, and the app has them in its window. Both ends read each message here.
 */

/** Tabs that one browser can have at once, with the windows that its pages opened. */
export const PANE_TABS_PER_BROWSER = 8

/** Where a browser keeps its cookies: on the disk, or in memory alone. */
const PANE_PARTITION = /^(?:persist:kiv-pane-[0-9a-f]{24}|kiv-pane-[0-9a-f]{24}-[0-9a-f]{8})$/

const text = (most: number) =>
  v.pipe(
    v.string(),
    v.maxLength(most),
    v.check((value) => !value.includes('\0')),
  )
const like = (pattern: RegExp) => v.pipe(v.string(), v.regex(pattern))
const whole = (least: number, most = Number.MAX_SAFE_INTEGER) =>
  v.pipe(v.number(), v.safeInteger(), v.minValue(least), v.maxValue(most))
const record = v.custom<Readonly<Record<string, unknown>>>(isRecord)
const finite = v.pipe(v.number(), v.finite())

const browser = like(/^(?:bot|shared|temp):[A-Za-z0-9._:@-]{1,200}$/)
const tab = like(/^p[1-9]\d{0,9}$/)
const session = like(/^[\w.:-]{1,128}$/)
const method = like(/^[A-Z][A-Za-z]*\.[a-z][A-Za-z]*$/)
const params = record
const partition = like(PANE_PARTITION)
const req = whole(1)
const botId = like(/^[\w.-]{1,128}$/)
const threadId = v.nullable(botId)
const guid = like(/^[0-9a-f-]{36}$/)
export const cookieSourceId = like(/^[a-z][a-z0-9-]{0,31}$/)
const absolutePath = v.pipe(
  like(/^(?:\/|[A-Za-z]:[\\/])[^\0]{0,4095}$/),
  v.check((path) => !path.split(/[\\/]/).includes('..')),
)

const cookie = v.pipe(
  v.object({
    url: v.pipe(text(4096), v.regex(/^https?:\/\//)),
    name: text(4096),
    value: text(4096),
    domain: v.optional(text(253)),
    path: text(1024),
    secure: v.boolean(),
    httpOnly: v.boolean(),
    sameSite: v.picklist(['unspecified', 'no_restriction', 'lax', 'strict']),
    expirationDate: v.optional(finite),
  }),
  v.check(({ name, value }) => name.length + value.length <= 4096),
)
export type PaneCookie = v.InferOutput<typeof cookie>

const cookieSource = v.object({
  id: cookieSourceId,
  name: text(80),
  engine: v.picklist(['chromium', 'firefox', 'safari']),
  profiles: v.pipe(v.array(v.object({ id: text(512), name: text(80) })), v.maxLength(64)),
})
export type CookieSource = v.InferOutput<typeof cookieSource>

/** Counts, or a word for why not: never a cookie. */
const importResult = v.looseObject({ ok: v.boolean() })
export type CookieImportResult = v.InferOutput<typeof importResult>

/** These are checked wherever they come, whatever the message is about. */
const anywhere = {
  browser: v.optional(browser),
  tab: v.optional(tab),
  req: v.optional(req),
  session: v.optional(session),
  method: v.optional(method),
  params: v.optional(params),
  partition: v.optional(partition),
}

type Entries<Op extends string, Fields> = Omit<typeof anywhere, keyof Fields> &
  Fields & { readonly op: v.LiteralSchema<Op, undefined> }
const about = <const Op extends string, Fields extends v.ObjectEntries>(op: Op, fields: Fields) =>
  v.object({ ...anywhere, op: v.literal(op), ...fields } as Entries<Op, Fields>)

const failure = v.object({ message: v.string(), code: v.optional(v.number()) })
const site = { botId, threadId, site: text(2048) }
const seen = { target: session, url: v.string(), title: v.string(), opener: v.optional(tab) }

const toMain = v.variant('op', [
  about('hello', {}),
  about('open', {
    browser,
    partition,
    egress: whole(1, 65_535),
    downloads: absolutePath,
    identity: v.picklist(['native', 'cleaned']),
  }),
  about('cancel-download', { guid }),
  about('create', { req, url: v.pipe(v.string(), v.maxLength(8192)), background: v.optional(v.unknown()) }),
  about('cdp', { req, tab, method, params }),
  about('front', { tab }),
  about('close-tab', { tab }),
  about('close', {}),
  about('erase', { partition }),
  about('resolved', { req, browser: v.optional(v.nullable(browser)) }),
  about('set-cookies', { req, partition, cookies: v.pipe(v.array(cookie), v.maxLength(2000)) }),
  about('cookie-sources-result', { req, sources: v.pipe(v.array(cookieSource), v.maxLength(64)) }),
  about('cookie-import-result', { req, result: importResult }),
  about('cookie-offer-result', { req, offered: v.boolean(), reason: v.optional(text(32)) }),
  about('hold-result', { req, held: v.boolean() }),
])
export type PaneToMain = v.InferOutput<typeof toMain>

const toServer = v.variant('op', [
  about('hello', {}),
  about('opened', { version: v.optional(v.unknown()), userAgent: v.optional(v.unknown()) }),
  about('failed', { error: v.string(), reason: v.optional(v.literal('no-window')) }),
  about('created', { req, tab, ...seen }),
  v.pipe(
    about('answer', { req, result: v.optional(record), error: v.optional(failure) }),
    v.check(({ result, error }) => result !== undefined || error !== undefined),
  ),
  about('event', { tab, method, params }),
  about('tab', { tab, ...seen }),
  about('tab-gone', { tab, crashed: v.optional(v.unknown()) }),
  about('closed', { reason: v.optional(v.unknown()) }),
  about('input', {}),
  about('which', { req, botId, threadId }),
  about('download', {
    tab,
    guid,
    state: v.picklist(['begin', 'inProgress', 'completed', 'canceled']),
    url: v.optional(v.string()),
    name: v.optional(v.string()),
    received: v.optional(finite),
    total: v.optional(finite),
    path: v.optional(absolutePath),
  }),
  about('cookies-set', { req, written: whole(0), refused: whole(0) }),
  about('cookie-sources', { req }),
  about('cookie-offer', { req, ...site }),
  about('cookie-import', {
    req,
    ...site,
    source: cookieSourceId,
    profile: v.pipe(text(512), v.nonEmpty()),
  }),
  about('hold', { req, botId, threadId, browser, tab, held: v.boolean() }),
  about('let-go', {}),
])
export type PaneToServer = v.InferOutput<typeof toServer>

const reader =
  <Form extends v.GenericSchema>(form: Form) =>
  (raw: unknown): v.InferInput<Form> | undefined =>
    isPaneMessage(raw) && v.is(form, raw) ? raw : undefined

/** Each gives the message as it came, or nothing for one that is malformed or goes the other way. */
export const paneMessageToMain = reader(toMain)
export const paneMessageToServer = reader(toServer)
