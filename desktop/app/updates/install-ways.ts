import { existsSync } from 'node:fs'
import type { UpdateClient } from '../../../platform/updates.ts'
import type { Log } from '../../ground/log.ts'
import { canInstallElevated, installPackageElevated } from './elevated-install.ts'
import { isSystemPackage, managersOf, packageInstallCommand, packageManagerFor } from './system-packages.ts'
import { type UpdaterPatch, type UpdateWords, updateWords } from './updater-state.ts'

/** How a downloaded release is installed on this computer. */
export interface InstallWay {
  readonly mode: 'restart' | 'handoff'
  /** What the person reads meanwhile. */
  readonly meanwhile?: UpdateWords
  /** Settles once the app ends with it, or with what the person does now. */
  run(): Promise<'restarts' | 'declined' | UpdaterPatch>
}

interface Needs {
  readonly client: Pick<UpdateClient, 'packageType' | 'portable' | 'pkexec' | 'downloaded' | 'quitAndInstall'>
  /** Starts the app again. */
  readonly restart: () => void
  /** Answers whether the text is on the clipboard. */
  readonly copy: (text: string) => Promise<unknown>
  /** Answers whether an empty one has opened. */
  readonly openTerminal: () => Promise<boolean>
  readonly env?: NodeJS.ProcessEnv
  readonly log: Log
}

/** A package of the system's is installed by the system: all else replaces itself. */
export function wayToInstall(needs: Needs): InstallWay {
  const { packageType, pkexec, quitAndInstall } = needs.client
  if (!isSystemPackage(packageType))
    return {
      mode: 'restart',
      async run() {
        quitAndInstall()
        return 'restarts'
      },
    }
  const { env } = needs
  // Without what the script runs, the password would be asked for nothing.
  const canAsk = packageType === 'deb' && packageManagerFor('deb', env) && canInstallElevated({ pkexec, env })
  if (!canAsk) return { mode: 'handoff', run: () => handOver(needs) }
  return { mode: 'restart', meanwhile: updateWords('native.update.installing'), run: () => askForPassword(needs) }
}

async function askForPassword(needs: Needs) {
  const { client, restart } = needs
  const { path = '', sha512 = '' } = client.downloaded() ?? {}
  const result = await installPackageElevated({ path, sha512, pkexec: client.pkexec })
  if (result.ok) {
    restart()
    return 'restarts'
  }
  const { reason, words } = result
  needs.log(`Elevated install did not finish (${reason}): ${words.message}`)
  if (reason === 'declined') return 'declined'
  // The command would install the same damaged file.
  if (reason === 'checksum') throw told(words)
  return { ...(await handOver(needs)), ...words }
}

/** Gives the person one command that works here. Nobody runs it for them. */
async function handOver({ client, copy, openTerminal, env }: Needs): Promise<UpdaterPatch> {
  const { packageType: type, portable: address } = client
  if (!packageManagerFor(type, env))
    throw told(updateWords('native.update.foreignPackage', { managers: managersOf(type).join(', '), type, address }))
  const { path = '' } = client.downloaded() ?? {}
  const command = existsSync(path) && packageInstallCommand(type, path)
  if (!command) throw told(updateWords('native.update.packageMissing'))
  await copy(command)
  return { command, terminalOpened: await openTerminal() }
}

/** A failure with words of its own. */
const told = (words: UpdateWords) => Object.assign(new Error(words.message), words)
