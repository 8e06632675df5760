import type { Clock } from '../../ground/clock.ts'
import { withoutMissing } from '../../ground/forms.ts'
import { cloudOperationAt } from '../clouds/operation.ts'
import { type Asked, askAnew } from './ask-anew.ts'
import type { HomeWindow } from './home-window.ts'

/** Tells the page of the place on screen what the service does there that has it down now. */
export function createPageOperation({
  account,
  home,
  clock,
}: {
  account: () => Asked | undefined
  home: Pick<HomeWindow, 'pageOrigin' | 'shown'>
  clock: Pick<Clock, 'now'>
}) {
  return async function pageOperation() {
    const client = account()
    if (client?.state().status !== 'connected' || !home.pageOrigin()) return null
    await askAnew(client, clock)
    const origin = home.pageOrigin()
    const operation = cloudOperationAt(client.state(), origin)
    const shown = home.shown()
    return operation ? withoutMissing({ ...operation, name: shown?.origin === origin ? shown?.name : undefined }) : null
  }
}
