import type { BridgeWorld } from '../../../platform/hub.ts'
import type { EarlyEvents } from './early-events.ts'
import type { Forms } from './forms.ts'
import type { PageFacts } from './page-facts.ts'

/** What the tables of operations are made with. */
export interface BridgeTools extends Forms {
  readonly shell: BridgeWorld
  readonly platform: string
  readonly page: PageFacts
  readonly early: EarlyEvents
}
