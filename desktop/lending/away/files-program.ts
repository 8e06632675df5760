import { serveDisk } from '../../files-sync/disk/serve-disk.ts'
import { landChanges } from './land-changes.ts'
import { repositoryIn } from './repository.ts'

/** The program of the process in which files are read and written for My Cloud: in lent folders, as lending has it. */
serveDisk({ landChanges, repositoryIn })
