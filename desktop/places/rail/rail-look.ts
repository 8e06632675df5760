import * as v from 'valibot'
import { isKnownSkin, type SkinId } from '../../app/main-window/skins.ts'
import { cleaner } from '../../ground/forms.ts'

/** The colours that a theme paints. The pages keep the same list. */
const COLOR_ROLES = [
  ...['app', 'panel', 'frame', 'raised', 'raised-hover', 'card', 'inset', 'control', 'composer', 'composer-ring'],
  ...['menu', 'menu-hover', 'menu-active', 'hairline', 'edge', 'scrollbar', 'ink', 'ink-secondary', 'ink-tertiary'],
  ...['accent', 'accent-border', 'accent-text', 'accent-ink', 'focus', 'bubble-user', 'bubble-user-ink'],
  ...['success', 'success-ink', 'danger', 'danger-ink', 'warning'],
]

/** Nothing that could end its declaration or fetch something. */
const plainColor = v.pipe(
  v.string(),
  v.regex(/^[A-Za-z0-9\s#(),.%/+-]{1,200}$/),
  v.check((color) => !/url|image|src|attr/i.test(color)),
)
const paint = v.strictObject({
  ...Object.fromEntries(COLOR_ROLES.map((role) => [`--color-${role}`, v.exactOptional(plainColor)])),
  '--code-color-scheme': v.exactOptional(v.picklist(['light', 'dark'])),
  '--font-sans': v.exactOptional(v.pipe(v.string(), v.regex(/^[\w\s"',.-]{0,300}$/))),
  '--tracking-ui': v.exactOptional(v.literal('0')),
})
const look = v.object({
  skin: v.custom<SkinId>(isKnownSkin),
  paint: v.pipe(
    v.optional(v.unknown()),
    v.transform((given) => (v.is(v.record(v.string(), v.unknown()), given) ? given : {})),
    paint,
  ),
})
/** A skin, and what a theme painted over it. */
type RailLook = v.InferOutput<typeof look>

/** Any server's page may tell a look: one bad entry refuses the whole of it. */
export const readLook = cleaner(look)

/**
 * Dresses the rail like the page beside it. A sheet has the skin's own colours: in those of a page the person could act
 * there, on their accounts and places, without seeing it.
 */
export function createRailDress({ tell, inSheet }: { tell: (look: RailLook) => void; inSheet: () => boolean }) {
  /** What a page of an older release tells alone. It stays until the window goes. */
  let skin: SkinId | undefined
  /** Of the present document. It goes before the skin. */
  let look: RailLook | undefined

  function wear() {
    const worn = look ?? (skin && { skin, paint: {} })
    if (worn) tell(inSheet() ? { ...worn, paint: {} } : worn)
  }
  return {
    wear,
    wearSkin(next: SkinId) {
      skin = next
      wear()
    },
    wearLook(told: unknown) {
      const read = readLook(told)
      if (!read) return
      look = read
      // Without one, what it painted would outlast its document.
      skin ??= read.skin
      wear()
    },
    newDocument() {
      look = undefined
      wear()
    },
    newWindow() {
      skin = undefined
      look = undefined
    },
  }
}
