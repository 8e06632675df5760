export interface AndroidDevice {
  readonly serial: string
  /** The bridge's own word, such as "device" for one that is ready, or "unauthorized". */
  readonly state: string
  readonly connection: 'emulator' | 'usb' | 'network'
  readonly model: string
  readonly product?: string
  readonly transportId?: string
}

/** Reads what `adb devices -l` prints. */
export function parseAdbDevices(output: string): AndroidDevice[] {
  return output.split(/\r?\n/).flatMap((raw) => {
    const line = raw.trim()
    if (line.startsWith('List of devices attached') || line.startsWith('* daemon')) return []
    const [serial, state, ...fields] = line.split(/\s+/)
    if (!serial || !state) return []
    const facts = new Map(
      fields.map((field) => /^([^:]+):(.+)$/.exec(field)?.slice(1) as [string, string]).filter(Boolean),
    )
    const product = facts.get('product')
    const transportId = facts.get('transport_id')
    return [
      {
        serial,
        state,
        connection: connectionOf(serial, fields),
        model: (facts.get('model') ?? product ?? 'Android device').replaceAll('_', ' '),
        ...(product && { product }),
        ...(transportId && { transportId }),
      },
    ]
  })
}

function connectionOf(serial: string, fields: readonly string[]): AndroidDevice['connection'] {
  if (serial.startsWith('emulator-')) return 'emulator'
  if (fields.some((field) => field.startsWith('usb:'))) return 'usb'
  return serial.includes(':') || serial.startsWith('adb-') ? 'network' : 'usb'
}

/** Phones on the cable, and one without, if the person named exactly that one. */
export const isPhoneTransport = ({ connection, serial }: AndroidDevice, selectedSerial: string | undefined) =>
  connection === 'usb' ||
  (connection === 'network' && serial === selectedSerial && /^adb-[\w-]+\._adb-tls-connect\._tcp\.?$/.test(serial))
