import { createCodec } from '../linux/hub/codec.ts'

const codec = createCodec()

/** The values as the other side of a bridge gets them. Fails for what a bridge can't carry. */
export const carried = <Value>(value: Value): Value => codec.read(codec.write(value)) as Value
