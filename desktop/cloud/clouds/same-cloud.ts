/** The same Cloud, whatever its address is now. */
export function sameCloud(
  kept: { readonly origin?: string | undefined; readonly id?: string | undefined },
  now: {
    readonly origin?: string | null | undefined
    readonly id?: string | undefined
    /** Where it answered before it moved to another provider. */
    readonly formerOrigins?: readonly string[] | undefined
  },
): boolean {
  if (kept.origin === now.origin || (kept.id !== undefined && kept.id === now.id)) return true
  const differ = kept.id !== undefined && now.id !== undefined
  return !differ && kept.origin !== undefined && (now.formerOrigins ?? []).includes(kept.origin)
}
