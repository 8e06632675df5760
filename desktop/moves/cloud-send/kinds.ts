const AUTOMATION = { rank: 9, byContent: true, moveOnly: true, automation: true } as const
const MOVED_SKILL = { rank: 0, byContent: true, moveOnly: true } as const

/**
 * What can be sent, in the order in which it goes, with the form of its keys. What is compared by content differs when
 * both sides hold it with other content; of the rest, the hashes only tell when it last changed.
 */
const KINDS = {
  'library-skill': { ...MOVED_SKILL, key: /^library-skill:(?<id>[a-z0-9-]{1,64})$/ },
  'imported-skill': { ...MOVED_SKILL, key: /^imported-skill:(?<id>[a-z0-9-]{1,64})$/ },
  bot: { rank: 1, byContent: true, key: /^bot:(?<id>[\w-]{1,128})$/ },
  skill: { rank: 2, byContent: true, key: /^skill:(?<bot>[\w-]{1,128}):(?<id>[a-z0-9-]{1,64})$/ },
  setting: { rank: 3, byContent: true, key: /^setting:(?<id>[a-z]{1,40})$/ },
  login: { rank: 4, key: /^login:[^|\s]{1,253}\|[^\n]{0,512}$/ },
  secret: { rank: 4, key: /^secret:(?<id>[\w-]{1,128})$/ },
  '1password': { rank: 5, key: /^1password$/ },
  // Last, after the conversations: they arrive switched off.
  routine: { ...AUTOMATION, key: /^routine:(?<id>[\w-]{1,128})$/ },
  call: { ...AUTOMATION, key: /^call:(?<id>[\w-]{1,128})$/ },
  webhook: { ...AUTOMATION, key: /^webhook:(?<id>[\w-]{1,128})$/ },
  'app-event': { ...AUTOMATION, key: /^app-event:(?<id>[\w-]{1,128})$/ },
} as const satisfies Record<string, Kind>

interface Kind {
  readonly rank: number
  /** What it names is the item's id and bot, fit for a route. */
  readonly key: RegExp
  readonly byContent?: true
  /** Only a move carries it. */
  readonly moveOnly?: true
  readonly automation?: true
}
export type SendKind = keyof typeof KINDS
export const aboutKind = (kind: SendKind): Kind => KINDS[kind]
export const isSendKind = (value: unknown): value is SendKind =>
  typeof value === 'string' && Object.hasOwn(KINDS, value)

/** A bot's fields by the part that they are compared and sent in, as a Cloud's update of a bot takes them. */
export const BOT_PARTS = {
  name: ['name'],
  title: ['title'],
  description: ['description'],
  soul: ['soul'],
  look: ['color', 'mascotExpression', 'mascotBody', 'avatarCrop', 'avatarZoom', 'avatarFocusX', 'avatarFocusY'],
  model: ['modelSelection'],
  access: ['approvalMode', 'alwaysAllow'],
  voice: ['speakReplies', 'replyStyle', 'voice', 'voiceNotes'],
  tools: [
    'browser',
    'composio',
    'connectorTools',
    'connectorScopes',
    'outbound',
    'xResearch',
    'mcpServers',
    'toolScope',
  ],
  memory: ['memoryEnabled', 'memoryUpkeep', 'memoryLearnAboutMe'],
  team: ['section'],
  habits: ['notifications', 'parkDirectMessages', 'helperModel', 'cacheKeepWarm', 'recordBrowserSteps'],
} as const satisfies Record<string, readonly string[]>

/** Those that only a move compares and sends, by a route of its own. */
export const MOVE_BOT_PARTS = {
  archived: ['hidden'],
  pinned: ['pinned'],
  chief: ['chiefOfStaff', 'managedSections'],
  helper: ['defaultBot', 'sidebarHidden', 'welcomed'],
  fallback: ['fallback'],
  projects: ['projects'],
  playbooks: ['playbooks'],
  package: ['installedPackage'],
  library: ['assignedSkills'],
} as const satisfies Record<string, readonly string[]>

/** Compared by the image's bytes, since each server gives the file a name of its own. */
export const PICTURE_PART = 'picture'

/** The hash of a part that a side has no value for. */
export const EMPTY = '-'

/** Something that a server lists for a send, cut into parts that go one by one. */
export interface SendItem {
  readonly key: string
  readonly kind: SendKind
  /** What the person knows it by. */
  readonly label: string
  readonly detail?: string
  /** As its key names it, so that it fits into a route; a login's is whatever its server calls it. */
  readonly id?: string
  /** The bot that it belongs to. */
  readonly bot?: string
  /** Each part's hash. */
  readonly parts: ReadonlyMap<string, string>
  /** A bot on its way back to the side that lists it: the other side's copy is the newer one. */
  readonly returning?: true
}

export interface SendSummary {
  readonly appVersion: string | null
  /** By key. */
  readonly items: ReadonlyMap<string, SendItem>
  /** It takes conversations row by row. */
  readonly chats: boolean
  /** It keeps saved secrets under their own ids. */
  readonly vault: boolean
}

export const itemKey = {
  bot: (id: string) => `bot:${id}`,
  skill: (bot: string, name: string) => `skill:${bot}:${name}`,
  login: (site: string, username: string, exactHost?: string) =>
    `login:${site}|${username.toLowerCase()}${exactHost ? `|${exactHost}` : ''}`,
  onePassword: () => '1password',
  secret: (id: string) => `secret:${id}`,
  setting: (name: string) => `setting:${name}`,
  moved: (kind: SendKind, id: string) => `${kind}:${id}`,
}

type RowState = 'only-here' | 'on-both' | 'to-update' | 'differs' | 'removed' | 'off'

/** What a plan says of one item of this side. */
export interface PlanRow extends Pick<SendItem, 'key' | 'kind' | 'label' | 'detail' | 'id' | 'bot'> {
  readonly state: RowState
  /** The parts that go. */
  readonly parts?: readonly string[]
  /** The parts that stay the Cloud's own. */
  readonly differs?: readonly string[]
  /** A routine whose definition changed on both sides: the later one goes. */
  readonly newer?: true
}
