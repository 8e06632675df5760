import * as v from 'valibot'
import type { Desk } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { cleaner, fittingItems } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { ServerBehind } from '../../places/places-together/listed-bots.ts'

const answer = v.object({
  /** Whose answer it is; empty while nobody is signed in. */
  account: v.string(),
  /** The saved place. A server that is taken off the list and added again is another one. */
  place: v.string(),
  environmentId: v.string(),
  yes: v.boolean(),
})
/** Null for a box that was closed: no answer to the next launch, which asks again. */
type Answer = Omit<v.InferOutput<typeof answer>, 'yes'> & { readonly yes: boolean | null }
const document = cleaner(v.object({ v: v.literal(1), answers: fittingItems(answer) }))

export type LinkConsent = ReturnType<typeof createLinkConsent>

/**
 * Asks the person, once for each server, whether its bots and theirs may give each other work. That a server calls them its
 * owner proves nothing: whoever runs it can have it say so to anybody.
 */
export function createLinkConsent({
  file,
  account,
  inUse,
  desk,
  mainWindow,
  answered,
  t,
  log,
}: {
  file: JsonFile
  account: () => string | undefined
  /** The person uses this computer's page now. */
  inUse: () => boolean
  desk: Pick<Desk, 'ask' | 'asking'>
  mainWindow: () => AppWindow | undefined
  answered: () => unknown
  t: NativeText
  log: Log
}) {
  let answers: readonly Answer[] = read()

  function read() {
    try {
      return document(file.read())?.answers ?? []
    } catch {
      return [] // None yet, or nobody can tell any more: the person says it again.
    }
  }
  function keep(next: readonly Answer[]) {
    answers = next
    try {
      file.write({ v: 1, answers })
    } catch (error) {
      log(`bot link: what you answered was not written down (${reasonOf(error)})`)
    }
  }

  async function ask({ name, origin }: ServerBehind, about: Omit<Answer, 'yes'>) {
    const pressed = await desk.ask(
      {
        kind: 'question',
        message: t('native.dialog.linkBots.title', { name }),
        detail: t('native.dialog.linkBots.detail', { host: new URL(origin).host }),
        buttons: [t('native.dialog.linkBots.allow'), t('native.dialog.linkBots.deny')],
        preferred: 1,
      },
      mainWindow(),
    )
    keep([...answers, { ...about, yes: pressed < 0 ? null : pressed === 0 }])
    answered()
  }

  return {
    /** What the person says of a server. Nothing while they have yet to be asked, which they are as soon as it suits them. */
    of(server: ServerBehind): boolean | undefined {
      const about = { account: account() ?? '', place: server.id, environmentId: server.environmentId }
      const known = answers.find(
        (one) =>
          one.account === about.account && one.place === about.place && one.environmentId === about.environmentId,
      )
      if (known) return known.yes === true
      if (inUse() && !desk.asking()) ask(server, about).catch((error) => log(`bot link: ${reasonOf(error)}`))
      return undefined
    },
    /** The person turned the switch for all links on again: a no was for the time before. */
    askAnew() {
      const left = answers.filter((one) => one.yes !== false || one.account !== (account() ?? ''))
      if (left.length < answers.length) keep(left)
    },
  }
}
