import { isNoRoom } from '../../ground/full-disk.ts'

/** Why a backup or a restore isn't possible, or came to nothing: a code for the app, and a sentence for the person. */
const REFUSALS = {
  busy: ['workspace_busy', 'Wait for this installation to be available for its daily backup.'],
  atWork: ['workspace_busy', 'Wait for this installation to finish its current work before backing up or restoring.'],
  onTheWay: ['workspace_busy', 'Wait until no bot is on its way to or from another place. Then restore again.'],
  otherWorkspace: ['workspace_busy', 'Only this computer’s usual workspace is backed up and restored. Open it first.'],
  pendingRestore: [
    'workspace_busy',
    'Restart Marlzelk to finish the pending restore before starting another backup operation.',
  ],
  notOffered: ['not_offered', 'Connect your organization and ask its administrator to enable cloud backups first.'],
  cancelled: ['cancelled', 'Cloud backup cancelled. This installation has not been replaced.'],
  changed: [
    'changed',
    'Cloud backup could not complete. Check your organization connection and available disk space, then try again.',
  ],
  failed: ['transfer_failed', 'The backup transfer could not be completed. Please try again.'],
  unsafeFolder: ['unsafe_directory', 'Backup transfers require a private temporary directory.'],
  leftBehind: [
    'cleanup_failed',
    'The encrypted temporary transfer file could not be removed. Close the app and check its backup cache.',
  ],
  noRoom: ['no_space', 'There is not enough free disk space for this backup transfer and its temporary files.'],
  diskFull: ['no_space', 'There is not enough free disk space for this backup transfer.'],
  signedOut: ['access_changed', 'Company access changed. Reconnect your desktop and try again.'],
  noOwner: ['access_changed', 'Access to this installation changed. Reopen Backups and try again.'],
  localFailed: [
    'local_backup_failed',
    'The local backup operation could not be completed. Check Backups in the desktop app and try again.',
  ],
  noStatus: ['local_backup_failed', 'Local backup status is unavailable. Try again when this installation is ready.'],
  notStaged: ['local_backup_failed', 'The verified archive could not be staged in this installation.'],
  notReplaced: [
    'local_backup_failed',
    'This installation could not be replaced. Check local backup status before trying again.',
  ],
  preferences: ['invalid_preferences', 'Saved desktop preferences exceed the supported backup limit.'],
  exportSize: ['invalid_archive', 'The exported encrypted archive must contain no more than 10 GiB.'],
  downloadHead: ['invalid_archive', 'The archive download has an invalid size or encoding.'],
  tooLong: ['invalid_archive', 'The archive download exceeded its declared size.'],
  tooShort: ['invalid_archive', 'The archive download was incomplete.'],
  noArchive: ['invalid_archive', 'This is not a supported encrypted installation backup.'],
  notOpened: [
    'invalid_archive',
    'The backup password is incorrect, or the archive is damaged or unsupported. Nothing was restored.',
  ],
  noChoice: ['invalid_archive', 'Select a valid cloud backup.'],
  otherBytes: [
    'checksum_mismatch',
    'The downloaded backup checksum did not match. Nothing was uploaded locally or restored.',
  ],
  password: ['invalid_password', 'Use a backup password between 12 and 1,024 characters.'],
  emptyAnswer: ['invalid_response', 'The local backup service returned an empty response.'],
  longAnswer: ['invalid_response', 'The local backup response was too large.'],
  oddAnswer: ['invalid_response', 'The local backup service returned invalid metadata.'],
  emptyReceipt: ['invalid_response', 'This installation returned an empty upload receipt.'],
  longReceipt: ['invalid_response', 'The local upload receipt was too large.'],
  oddReceipt: ['invalid_response', 'This installation returned an invalid upload receipt.'],
  oddPreview: ['invalid_response', 'This installation returned an invalid restore preview.'],
  appVersion: ['invalid_response', 'The desktop app version is invalid.'],
  record: ['invalid_response', 'The backup service returned inconsistent archive metadata.'],
  otherBackup: ['invalid_response', 'The backup service returned a different archive.'],
  plan: ['invalid_response', 'The backup service returned an invalid multipart plan.'],
  instructions: ['invalid_response', 'The backup service returned invalid upload instructions.'],
  linkTime: ['invalid_response', 'The storage link has expired or has an invalid lifetime. Try again.'],
  noAddress: ['invalid_response', 'The backup service returned an invalid storage address.'],
  otherAddress: ['invalid_response', 'The backup service returned an unsupported storage address.'],
  redirected: ['invalid_response', 'The backup storage request was redirected and was stopped.'],
  keyLost: ['invalid_response', 'The backup service did not retain the encryption key.'],
  oldPortal: ['update_required', "Update your organization's Admin service to enable passwordless backups."],
  notUploaded: ['upload_failed', 'A backup part could not be uploaded and verified. Try the backup again.'],
  noPreview: ['not_confirmed', 'Preview this backup again and type REPLACE to confirm.'],
  notDeleted: ['not_confirmed', 'Confirm the exact backup to delete when no transfer is running.'],
} as const
type Refusal = keyof typeof REFUSALS

export class BackupRefusal extends Error {
  override readonly name = 'CompanyBackupError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

export function refusal(why: Refusal): BackupRefusal {
  const [code, message] = REFUSALS[why]
  return new BackupRefusal(code, message)
}

/** Whether it is only not possible now. */
export const isBusy = (error: unknown): boolean => error instanceof BackupRefusal && error.code === 'workspace_busy'

/** Why an operation failed, for the person. Another error's own words can hold an address that lets anybody in. */
export function toldRefusal(error: unknown, signal: AbortSignal): BackupRefusal {
  if (signal.aborted) return refusal('cancelled')
  if (error instanceof BackupRefusal) return error
  if (isNoRoom(error)) return refusal('diskFull')
  return refusal([401, 403].includes(Object(error).status) ? 'signedOut' : 'failed')
}
