import { ifPossible, type Machine } from './machine.ts'

/** File systems that one computer has at a time, by the kernel's numbers: ext, btrfs, xfs, f2fs, zfs and bcachefs. */
const OWN_DISKS = [0xef53, 0x9123683e, 0x58465342, 0xf2f52010, 0x2fc12fc1, 0xca451a4e]

/** Whether a folder lies on a disk of this computer's, which may still share it with others. Any doubt is a no. */
export const onOwnLinuxDisk = ({ files }: Machine, dir: string) =>
  OWN_DISKS.includes(ifPossible(() => files.diskKind(dir)) ?? 0)
