/** Times and numbers read as all else on these pages: in English, whatever this computer speaks. */
const written = (options) => {
  const format = new Intl.DateTimeFormat('en', options)
  return (at) => format.format(at)
}
export const clock = written({ timeStyle: 'short' })
export const day = written({ dateStyle: 'long' })
export const dateAndTime = written({ dateStyle: 'medium', timeStyle: 'short' })

const numbers = new Intl.NumberFormat('en', { maximumFractionDigits: 1 })
export const number = (value) => numbers.format(value)
/** Such as "1 file" and "1,200 files". */
export const many = (count, one) => `${number(count)} ${one}${count === 1 ? '' : 's'}`
