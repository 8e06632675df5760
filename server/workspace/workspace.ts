import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createAttachments } from './attachments.ts'
import { BOTS_FILE, type Bot, createBots } from './bots.ts'
import { createChatTravel, type Room } from './chat-travel.ts'
import { createChats, type Row } from './chats.ts'
import { createConnections } from './connections.ts'
import { createOnePassword } from './one-password.ts'
import { createSavedApps } from './saved-apps.ts'
import { createSettings } from './settings.ts'
import { type Named, openStore } from './store.ts'

export const STORE_FILE = 'workspace.db'
/** The folders whose files belong to the person: what they attached, and what their bots work on. */
export const FOLDERS = ['attachments', 'workspaces', 'task-workspaces']
/** Who is signed in where, which place runs the bots, and whose bots work with them is a place's own, not the person's. */
export const OWN_KINDS = [
  ...['session', 'pairing', 'home-lease', 'home-shared', 'home-inbox', 'mover'],
  ...['link', 'link-guest', 'link-invite', 'link-ended'],
]
/** Whatever happens to the bots, a place keeps these and every key. */
export const KEPT_KINDS = [...OWN_KINDS, 'login', 'secret', '1password', 'connection']
/** No move takes these along: what the person wrote in them is nowhere else. */
export const UNMOVED_KINDS = ['saved-app']

interface Skill {
  /** The name by which the bot knows it. */
  readonly id: string
  readonly description?: string
  readonly source?: string
  readonly enabled: boolean
  readonly text: string
}

/** A note's id is its path. */
export interface Note {
  readonly id: string
  readonly text: string
}

/** What a team's bots know together, a line for each thing. */
interface TeamNotes {
  /** The team's name. */
  readonly id: string
  readonly context: readonly string[]
  readonly memory: readonly string[]
}

export interface Change {
  readonly thread: string
  /** What a bot has written of its answer so far. Without it, what the conversation keeps has changed. */
  readonly writing?: string | undefined
  /** The id that this answer will have. */
  readonly answer?: string | undefined
  /** What was just said there. */
  readonly row?: Row | undefined
  /** The browser of the bot there shows something else. */
  readonly browser?: true
}

/** What is only kept and given back as it came. */
type Kept = Named & Readonly<Record<string, unknown>>

interface WorkspaceNeeds {
  readonly dataDir: string
  now(): number
  newId(): string
  diskFull(): boolean
  /** Where this computer's keys come from: the desktop keeps them. */
  readonly environment?: NodeJS.ProcessEnv | undefined
}

/** All that a place keeps for the person, in one data folder. */
export function openWorkspace({ dataDir, ...needs }: WorkspaceNeeds) {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  const store = openStore(join(dataDir, STORE_FILE), { ...needs, wasThere: existsSync(join(dataDir, BOTS_FILE)) })
  const hearers = new Set<(change: Change) => void>()
  const tell = (change: Change) => {
    for (const hear of hearers) hear(change)
  }
  const changed = (thread: string, row?: Row) => tell({ thread, row })

  const bots = createBots({ store, dataDir, ...needs })
  const chats = createChats({ store, changed, ...needs })
  const rooms = store.records<Room>('room')
  // A damaged disk can have lost a conversation, and not what was said in it.
  if (store.damagedFile())
    for (const { id, threadId, name } of bots.all()) chats.open({ threadId, title: name, bot: id })

  return {
    store,
    bots,
    chats,
    rooms,
    travel: createChatTravel({
      store,
      chats,
      rooms,
      changed,
      hasBot: (id) => bots.get(id) !== undefined,
      isComing: (id = '') => Object(bots.get(id)?.movedTo).back === true,
    }),
    skills: (bot: string) => store.records<Skill>(`skill:${bot}`),
    notes: (bot: string) => store.records<Note>(`note:${bot}`),
    /** What a bot noted down day by day. */
    journal: (bot: string) => store.line<Kept>(`journal:${bot}`),
    /** What the bots learned about the person, by its text. What the person took out stays out. */
    learned: store.records<Named & { readonly removed?: true }>('learned'),
    teamNotes: store.records<TeamNotes>('team-notes'),
    /** Skills that all bots can be given. */
    sharedSkills: (kind: 'imported-skill' | 'library-skill') => store.records<Kept>(kind),
    attachments: createAttachments({ dataDir, ...needs }),
    settings: createSettings({ dataDir, ...needs }),
    savedApps: createSavedApps(store),
    logins: store.records<Kept>('login'),
    secrets: store.records<Kept>('secret'),
    onePassword: createOnePassword(store),
    connections: createConnections({ store, environment: needs.environment ?? {} }),
    /** Tells of an answer that is still being written. */
    writing: (thread: string, writing?: string, answer?: string) => tell({ thread, writing, answer }),
    /** Tells that a bot is here now, or has left. */
    moved: ({ threadId }: Bot) => changed(threadId),
    browsing: ({ threadId: thread }: Bot) => tell({ thread, browser: true }),
    /** Tells that there is something new which belongs to no conversation. */
    news: () => changed(''),
    /** Tells of each conversation that changes. Answers how to stop it. */
    onChange(hear: (change: Change) => void) {
      hearers.add(hear)
      return () => void hearers.delete(hear)
    },
    /** All that moved goes, except for the keys. */
    forget() {
      store.keepOnly([...KEPT_KINDS, ...UNMOVED_KINDS])
      for (const name of [...FOLDERS, BOTS_FILE]) rmSync(join(dataDir, name), { recursive: true, force: true })
    },
    close: store.close,
  }
}
export type Workspace = ReturnType<typeof openWorkspace>
