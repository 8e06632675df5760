import type { Desk } from '../../../platform/desk.ts'
import { agrees } from '../../ground/agrees.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { clearRecordsFromOtherMachines } from '../../this-computer/lease/clear-records.ts'
import { damagedRecords, recordsOfOther } from '../../this-computer/lease/data-dir-lease.ts'
import { otherMachineAdvice } from '../../this-computer/lease/lease-record.ts'
import { onOwnLinuxDisk } from '../../this-computer/lease/linux-disk.ts'
import { type Machine, thisMachine } from '../../this-computer/lease/machine.ts'

/**
 * Asks the person whether another computer still uses a folder. One that was copied from there while the app ran seems so for
 * good, and so does one whose record is damaged: that names nobody. About a network disk nobody is asked: there, the other
 * app may well be running.
 */
export function createFreeFromOther({
  desk,
  defaultDir,
  t,
  machine = thisMachine,
}: {
  desk: Pick<Desk, 'ask'>
  defaultDir: string
  t: NativeText
  machine?: Machine
}) {
  /** What is tried again in the background asks only once. */
  const refused = new Set<string>()

  /** Nothing where there is nothing to ask. False when the person leaves the folder to that computer. */
  return (dir: string): Promise<boolean> | undefined => {
    const records = [...damagedRecords(dir, machine), ...recordsOfOther(dir, machine)]
    return records.length && onOwnLinuxDisk(machine, dir) ? ask(dir, records) : undefined
  }

  async function ask(dir: string, records: string[]) {
    if (refused.has(dir)) return false
    refused.add(dir)
    const isAlone = await agrees(desk, {
      kind: 'error',
      message: t('native.boot.unsafe.title'),
      detail: otherMachineAdvice(records, t).trim(),
      buttons: [t('native.boot.notShared'), t(dir === defaultDir ? 'native.tray.quit' : 'native.common.cancel')],
    })
    if (!isAlone) return false
    refused.delete(dir)
    for (const path of damagedRecords(dir, machine)) machine.files.remove(path)
    clearRecordsFromOtherMachines(dir, machine)
    return true
  }
}
