import { late } from '../../../platform/late.ts'
import { dayClock } from '../../ground/clock.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { BotLinks } from '../../moves/bot-links/bot-links.ts'
import { createLinkConsent } from '../../moves/bot-links/link-consent.ts'
import type { BotHome } from '../../places/places-together/listed-bots.ts'
import { START_QUIET_MS } from '../../places/places-together/place-lists.ts'
import type { PlacesTogether } from '../../places/places-together/places-together.ts'
import type { Everywhere } from '../everywhere.ts'
import type { LentComputer } from './lent-computer.ts'

/** The bots of the person's places hand each other work. */
export function wireBotLinks({
  shell,
  path,
  places,
  tunnel,
  cookieRequests,
  knownServers,
  localServer,
  mainWindow,
  account,
  together,
  lending,
  t,
  log,
}: Everywhere & {
  together: () => PlacesTogether
  lending: () => LentComputer
}) {
  const links = late<BotLinks>()
  const state = () => account.client()?.state()

  async function open() {
    await lending().ready()
    const { createBotLinks } = await import('../../moves/bot-links/bot-links.ts')
    const { on, switchedOff, chosen, pageInUse, ownServers, linkChanged } = together()
    const made = createBotLinks({
      local: localServer.request,
      fetch: knownServers.plainFetch,
      cookieFetch: cookieRequests.fetch,
      cloud: () => ({
        origin: account.myCloud(),
        account: state()?.account?.id,
        asleep: account.gate.asleep(),
        // Until the saved sign-in is read, nobody has signed out.
        signedOut: state()?.status === 'signed-out' && state()?.message !== 'restoring',
      }),
      cloudName: () => t('cloudSetup.myCloud'),
      since: () => account.client()?.power()?.since,
      powerChecked: account.powerChecked,
      napped: account.gate.hold,
      proved: account.gate.woke,
      wanted: on,
      // The switch is an account's own, and says nothing while there is none.
      switchedOff: () => state()?.account !== undefined && switchedOff(),
      chosen,
      own: ownServers,
      environments: () => places.current().environments,
      tunnel,
      lentAs: (id) => lending().lentAs(id),
      consent: createLinkConsent({
        file: jsonFile(path('server-link-answers.json')),
        account: () => state()?.account?.id,
        inUse: pageInUse,
        desk: shell.desk,
        mainWindow: mainWindow.current,
        answered: () => links.get()?.lookAnew(),
        t,
        log,
      }),
      file: jsonFile(path('server-cloud-links.json')),
      changed: linkChanged,
      quietMs: START_QUIET_MS,
      clock: dayClock,
      log,
    })
    links.set(made)
  }

  return {
    /** Loads when the launch has nothing better to do, which waits for none of it. */
    start() {
      open().catch((error) => log(`bot link: ${reasonOf(error)}`))
    },
    lookAnew: async () => links.get()?.lookAnew(),
    tunnelsChanged: () => links.get()?.tunnelsChanged(),
    /** Another program has that address: it never gets the sign-in of a link that was made with the server before it. */
    async drop(origin: string) {
      try {
        const { dropLinksTo, openThisServer } = await import('../../moves/bot-links/this-server.ts')
        await dropLinksTo(origin, openThisServer({ local: localServer.request, clock: dayClock }))
      } catch (error) {
        log(`bot link: ${reasonOf(error)}`)
      }
    },
    serverChanged: () => links.get()?.serverChanged(),
    addressing: (home: BotHome) => links.get()?.addressing(home),
    place: (...server: Parameters<BotLinks['placeLink']>) => links.get()?.placeLink(...server),
    commands: () => links.get()?.commands(),
    close: () => links.get()?.close(),
  }
}
