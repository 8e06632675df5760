import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'

const IMAGE_MAX = 96 * 1024
const ALL_MAX = 128 * 1024
const PREFIX = 'data:image/png;base64,'
const SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const SIDE_MAX = 256

const isSmall = (side: number) => side >= 1 && side <= SIDE_MAX
function isSmallPng(address: string): boolean {
  if (!/^data:image\/png;base64,[A-Za-z0-9+/]+={0,2}$/.test(address)) return false
  const png = Buffer.from(address.slice(PREFIX.length), 'base64')
  return (
    png.length >= 33 &&
    png.subarray(0, 8).equals(SIGNATURE) &&
    png.toString('latin1', 12, 16) === 'IHDR' &&
    isSmall(png.readUInt32BE(16)) &&
    isSmall(png.readUInt32BE(20))
  )
}

/** Never an address elsewhere, which would tell who looks at it. */
const image = v.pipe(v.string(), v.maxLength(IMAGE_MAX), v.check(isSmallPng))
const icon = v.object({
  id: v.pipe(v.string(), v.regex(/^[0-9a-f-]{36}$/)),
  name: v.pipe(v.string(), v.maxLength(60), v.regex(/\S/)),
  image,
})
const brandingForm = v.pipe(
  v.looseObject({}),
  v.check((value) => JSON.stringify(value).length <= ALL_MAX),
  v.object({
    logo: v.nullable(image),
    icons: v.pipe(
      v.array(icon),
      v.maxLength(24),
      v.check((icons) => new Set(icons.map(({ id }) => id)).size === icons.length),
    ),
  }),
)

/** How the organization looks. */
export type Branding = v.InferOutput<typeof brandingForm>
const NO_BRANDING: Branding = { logo: null, icons: [] }
const clean = cleaner(brandingForm)
/** Looks are never worth an interruption: malformed ones are none. */
export const readBranding = (value: unknown): Branding => clean(value) ?? NO_BRANDING
