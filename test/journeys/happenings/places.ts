import assert from 'node:assert/strict'
import { MINUTE } from '../life.ts'
import { pass } from '../made-up-time.ts'
import { type Happening, isOn } from './happening.ts'

interface Circle {
  readonly id: string
  readonly name: string
  readonly active?: boolean
  readonly opens?: boolean
  /** Of another account's place. */
  readonly email?: string
}

/** The person goes from place to place, and doesn't wait for any. */
export const PLACES: readonly Happening[] = [
  {
    name: 'clicks through their places and stays at Garage',
    weight: 2,
    can: isOn,
    async run({ laptop, garage }, { between, one }) {
      const asked = await laptop.askOnSheet('workspaces:places').catch(() => undefined)
      const { places = [] }: { readonly places?: readonly Circle[] } = Object(asked)
      const last = places.find(({ name }) => name === 'Garage')
      if (!last) return
      const launch = laptop.desktop()
      const theirs = places.filter(({ opens, email }) => opens && !email)
      for (let clicks = between(0, 3); clicks > 0; clicks -= 1) {
        laptop.clickOnSheet(one(theirs).id)
        await pass(between(0, 12) * 1_000)
      }
      // It opened again by itself, and the sheet is gone.
      if (laptop.desktop() !== launch) return
      laptop.clickOnSheet(last.id)
      await pass(3 * MINUTE)
      assert.equal(new URL(laptop.shown()).origin, garage.origin, 'the window shows another place')
      // They go on where they were.
      laptop.clickOnSheet((theirs.find(({ active }) => active) ?? last).id)
      await pass(MINUTE)
    },
  },
]
