import type { Desk, Note } from '../../../platform/desk.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'

/** Tells the person once, wherever they are, that the Cloud they bought is ready. */
export function createReadyNotice({
  desk,
  sheetSeen,
  name,
  open,
  shown,
  t,
}: {
  desk: Pick<Desk, 'note'>
  /** The person looks at the sheet on which they bought it: it says so itself. */
  sheetSeen: () => boolean
  /** The Cloud's. */
  name: () => string
  open: () => unknown
  /** The person has been told. */
  shown: () => unknown
  t: NativeText
}) {
  /** The account whose Cloud was seen on its way. */
  let awaited: { readonly account: string | undefined } | undefined
  let announced: number | 'setup' | undefined
  /** Kept, since its click counts for as long as it is there. */
  let note: Note | undefined

  async function tell() {
    note = await desk.note({
      title: t('native.cloud.ready.title', { name: name() }),
      body: t('native.cloud.ready.body'),
    })
    note?.on('click', () => void open())
    if (note) shown()
  }

  /** For each new state of the account. */
  return async (state: CloudAccountState) => {
    if (isBeingSetUp(state)) {
      awaited = { account: state.account?.id }
      return
    }
    // A Cloud that was ready before this app knew of a purchase is no news.
    const purchase =
      state.checkout?.startedAt ?? (awaited && awaited.account === state.account?.id ? 'setup' : undefined)
    // Nor is one that still runs while its plan is only now being paid for again.
    const isPaid = state.status === 'connected' && state.entitlement?.status === 'active'
    if (!isPaid || state.machine?.status !== 'ready' || purchase === undefined || purchase === announced) return
    announced = purchase
    awaited = undefined
    if (!sheetSeen()) await tell()
  }
}

const isBeingSetUp = ({ status, purchase, machine, entitlement }: CloudAccountState): boolean =>
  status === 'connected' &&
  (purchase !== undefined ||
    machine?.status === 'provisioning' ||
    (entitlement?.status === 'active' && machine === undefined))
