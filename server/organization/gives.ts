import { packPng } from '../../platform/linux/pictures/png.ts'

const SIDE = 64

/** What an organization gives and asks, unless somebody wishes otherwise. */
export const usual = () => ({
  providers: [
    { id: 'openai', configured: true, models: ['acme-large', 'acme-small'] },
    { id: 'anthropic', configured: false, models: [] },
  ],
  policy: {
    version: 1,
    companyModelsOnly: false,
    allowedEngines: 'all',
    mcp: { allowCustom: true, allowlist: [] },
    computers: { thisComputer: true, localVm: true, box: true, vps: true },
    remoteAccess: true,
  },
  branding: { logo: drawLogo(), icons: [] },
  cloudBackups: true,
})

let logo: string | undefined
/** Two hills before a round sun. */
function drawLogo(): string {
  if (logo) return logo
  const pixels = new Uint32Array(SIDE * SIDE)
  for (let y = 0; y < SIDE; y += 1)
    for (let x = 0; x < SIDE; x += 1) {
      const isSun = (x - 42) ** 2 + (y - 22) ** 2 < 13 ** 2
      const isNear = y > 26 + Math.abs(x - 22)
      const isFar = y > 34 + Math.abs(x - 46) * 0.8
      const isInside = (x - 31.5) ** 2 + (y - 31.5) ** 2 < 31.5 ** 2
      const colour = isNear ? 0xff_4f_61_28 : isFar ? 0xff_84_9c_4e : isSun ? 0xff_4d_b8_ff : 0xff_e7_ec_df
      pixels[y * SIDE + x] = isInside ? colour : 0
    }
  const png = packPng(new Uint8Array(pixels.buffer), { width: SIDE, height: SIDE })
  logo = `data:image/png;base64,${Buffer.from(png).toString('base64')}`
  return logo
}
