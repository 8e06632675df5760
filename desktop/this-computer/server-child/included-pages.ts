import { createIncludedXSync, type IncludedServiceNeeds, postAccess, type ServiceAccess } from './included-x.ts'

/** Published pages: for every connected sign-in, a free one too. */
export function createDesktopIncludedPages({
  account,
  server,
  log,
  ...cadence
}: IncludedServiceNeeds<{ pagesAccess(): Promise<ServiceAccess | null> }>) {
  return createIncludedXSync({
    fetchAccess: async () => (await account()?.pagesAccess()) ?? null,
    send: postAccess({ server, log }, { type: 'marlzelk:included-pages', name: 'Pages' }),
    device: ({ status, deviceId }) => (status === 'connected' && typeof deviceId === 'string' ? deviceId : undefined),
    ...cadence,
  })
}
