import type { EntryColor } from './cleaning.ts'

/** The hosted service's words for colours, in its order. */
export const CLOUD_SWATCHES = ['blue', 'green', 'amber', 'rose', 'violet', 'slate'] as const
export type CloudSwatch = (typeof CLOUD_SWATCHES)[number]

const colors: Readonly<Record<CloudSwatch, EntryColor | null>> = {
  blue: 'blue',
  green: 'teal',
  amber: 'yellow',
  rose: 'red',
  violet: 'purple',
  slate: null,
}

/** The colour of a saved place that a swatch is shown in. */
export const swatchColor = (swatch: CloudSwatch | null): EntryColor | null => swatch && colors[swatch]

/** The swatch that a saved place's colour is offered as. Orange has none. */
export const swatchOf = (color: EntryColor | null | undefined): CloudSwatch | null =>
  CLOUD_SWATCHES.find((swatch) => color && colors[swatch] === color) ?? null
