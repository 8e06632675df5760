import type { Chance } from '../chance.ts'
import type { Life } from '../life.ts'

export interface Happening {
  readonly name: string
  /** How often it happens beside the others. */
  readonly weight: number
  readonly can?: (life: Life) => boolean
  readonly run: (life: Life, chance: Chance) => unknown
}

export const isOn = ({ laptop }: Life) => laptop.isOn()
export const isOff = ({ laptop }: Life) => !laptop.isOn()
export const hasBot = ({ bots }: Life) => bots.length > 0
