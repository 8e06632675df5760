import type { Stats } from 'node:fs'

/**
 * Whether a folder of ours in the temporary folder is really ours. Others on this computer use that too: one who took the
 * name first could lead it to the person's files, or exchange what we put there.
 */
export const isOurs = (found: Stats): boolean => found.isDirectory() && found.uid === (process.getuid?.() ?? found.uid)
