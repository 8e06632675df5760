import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { foldKey, safeFolderName } from '../rules.ts'
import type { ListedBots, SyncFolderRecord } from '../sync-client.ts'
import type { SyncState } from './sync-state.ts'

export interface OutputPlace {
  readonly id: string
  /** Where its files land. */
  readonly local: string
}

/** Gives each conversation's work a folder below its bot's, by names that stay whatever the person calls them later. */
export async function placeOutputs({
  folders,
  since,
  outputs,
  state,
  bots,
}: {
  /** Those with bots' work, as My Cloud lists them. */
  readonly folders: readonly SyncFolderRecord[]
  /** What is older stays at My Cloud alone. */
  readonly since: number
  readonly outputs: string
  readonly state: SyncState
  /** Asked at most once. */
  readonly bots: () => Promise<ListedBots>
}): Promise<readonly OutputPlace[]> {
  const placed: OutputPlace[] = []
  let listed: ListedBots | undefined
  for (const { id, botId = '', threadId, newestMs = 0 } of folders) {
    const known = state.place(id)
    if (known === null && newestMs < since) continue
    if (known !== null) {
      placed.push({ id, local: known })
      continue
    }
    listed ??= await bots()
    const bot = listed.find((one) => one.id === botId)
    const task = bot?.tasks.find((one) => one.threadId === threadId)
    const local = newFolder(ofBot(botId, bot?.name || 'Bot'), task?.title || 'Conversation')
    state.setPlace(id, local)
    placed.push({ id, local })
  }
  return placed

  function ofBot(id: string, name: string): string {
    const known = state.meta(`botdir:${id}`)
    if (known !== null) return known
    const folder = newFolder(outputs, name)
    state.setMeta(`botdir:${id}`, folder)
    return folder
  }

  /** It is there at once: two bots of one name get a folder each. */
  function newFolder(parent: string, name: string): string {
    const there = existsSync(parent) ? readdirSync(parent) : []
    const promised = state.places().filter(({ local }) => dirname(local) === parent)
    const taken = [...there, ...promised.map(({ local }) => basename(local))]
    const folder = join(parent, safeFolderName(name, new Set(taken.map(foldKey))))
    mkdirSync(folder, { recursive: true })
    return folder
  }
}
