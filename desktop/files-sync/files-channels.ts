import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { Desk } from '../../platform/desk.ts'
import type { CloudFiles } from './cloud-files.ts'
import type { FolderCheck } from './disk/folder-check.ts'
import type { FilesLending } from './lent-copies/lending.ts'

const TOKEN_MS = 30 * 60_000
const someFolders = v.pipe(v.array(v.pipe(v.string(), v.maxLength(4_096))), v.maxLength(20))
const folderId = v.pipe(v.string(), v.regex(/^[\w-]{1,200}$/))

/** A page shares only what the person picked, or what it suggested and this computer found to be fit: by a word for one use. */
function createTokens(now: () => number) {
  const issued = new Map<string, { readonly pcPath: string; readonly at: number }>()
  return {
    issue(checked: FolderCheck) {
      for (const [token, { at }] of issued) if (now() - at > TOKEN_MS) issued.delete(token)
      const token = randomUUID()
      // One for a refused folder shares nothing.
      if (checked.refusal === null) issued.set(token, { pcPath: checked.pcPath, at: now() })
      return { ...checked, token }
    },
    use(token: unknown): string {
      const found = issued.get(token as string)
      issued.delete(token as string)
      if (!found) throw new Error('Choose the folder again.')
      return found.pcPath
    },
    forget: () => issued.clear(),
  }
}

/** What this computer's own page may do with shared folders, by channel. */
export function createFilesChannels({
  desk,
  files,
  lending,
  moreSpace,
  title,
  now = Date.now,
}: {
  desk: Pick<Desk, 'pickFolder' | 'openPath'>
  /** Those of the account that is signed in. */
  files: () => Promise<CloudFiles>
  lending: Pick<FilesLending, 'lend' | 'unlend'>
  moreSpace: () => unknown
  /** Of the window in which the person picks a folder. */
  title: () => string
  now?: () => number
}) {
  const tokens = createTokens(now)
  const pick = () => desk.pickFolder({ title: title() })
  function known(id: unknown): string {
    if (!v.is(folderId, id)) throw new Error('Invalid folder.')
    return id
  }

  const answers = {
    'files:state': async () => (await files()).state(),
    async 'files:pick'() {
      const pcPath = await pick()
      return pcPath === undefined ? null : tokens.issue(await (await files()).check(pcPath))
    },
    async 'files:check'(paths: unknown) {
      if (!v.is(someFolders, paths)) throw new Error('Invalid folders.')
      const { check } = await files()
      return Promise.all(paths.map(async (path) => tokens.issue(await check(path))))
    },
    async 'files:share'(token: unknown) {
      const pcPath = tokens.use(token)
      const { adopt, share } = await files()
      const lent = await lending.lend(pcPath).catch(() => undefined)
      return lent ? adopt(lent) : share(pcPath)
    },
    async 'files:stop'(id: unknown) {
      const { lentOf, stopSharing } = await files()
      const lentId = lentOf(known(id))
      // It would be shared again at once.
      if (lentId !== undefined) await lending.unlend(lentId)
      return stopSharing(id)
    },
    'files:deletes': async (id: unknown, remove: unknown) => (await files()).answerDeletes(known(id), remove === true),
    async 'files:locate'(id: unknown) {
      const folder = known(id)
      const pcPath = await pick()
      const { relocate, state } = await files()
      return pcPath === undefined ? state() : relocate(folder, pcPath)
    },
    'files:outputs': async (on: unknown) => (await files()).setOutputs(on === true),
    async 'files:open'(target: unknown) {
      const { outputs, folderId } = Object(target)
      const path = (await files()).localFolder(outputs === true ? 'outputs' : { folderId: known(folderId) })
      if (path !== undefined) await desk.openPath(path)
    },
    async 'files:more-space'() {
      await moreSpace()
    },
  }
  return {
    answers,
    /** Another account is signed in: what was picked for the first isn't shared by it. */
    forgetPicked: tokens.forget,
  }
}
