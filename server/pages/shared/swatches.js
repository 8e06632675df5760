/** The colours that places are offered. */
export const SWATCHES = {
  slate: 'None',
  blue: 'Blue',
  green: 'Green',
  amber: 'Amber',
  rose: 'Rose',
  violet: 'Violet',
}
/** A field that starts with the colour a place has. */
export const color = (swatch) => ({ label: 'Color', options: SWATCHES, value: swatch ?? 'slate' })
export const chosen = (swatch) => (swatch === 'slate' ? null : swatch)
