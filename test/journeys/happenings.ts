import { ACCOUNTS } from './happenings/accounts.ts'
import { EVERYDAY } from './happenings/everyday.ts'
import { FILES } from './happenings/files.ts'
import { HOMES } from './happenings/homes.ts'
import { MY_CLOUD } from './happenings/my-cloud.ts'
import { ORGANIZATION } from './happenings/organization.ts'
import { PLACES } from './happenings/places.ts'
import { SINGLE_BOTS } from './happenings/single-bots.ts'
import { TOGETHER } from './happenings/together.ts'
import { TROUBLE } from './happenings/trouble.ts'

/** What can happen next in somebody's life with the app: likely things often, nasty things often enough. */
export const HAPPENINGS = [
  ...EVERYDAY,
  ...ACCOUNTS,
  ...MY_CLOUD,
  ...SINGLE_BOTS,
  ...PLACES,
  ...TROUBLE,
  ...HOMES,
  ...FILES,
  ...TOGETHER,
  ...ORGANIZATION,
]
