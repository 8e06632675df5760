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

/** Whatever may fail in such a life, and is only not done then. */
export const perhaps = <Answer>(asked: Promise<Answer>) => asked.catch(() => undefined)

/** Only this computer's own page has them. */
export const openSettings = ({ laptop }: Life) => perhaps(laptop.ask('workspaces:this-computer'))
