import { writeFileSync } from 'node:fs'
import { type Machine, type MachineFiles, thisMachine } from './machine.ts'
import { acquireDataDirLeaseForProcess } from './process-lease.ts'

/**
 * For tests: a process of its own that takes and releases a folder's lease when told to. It can be made to die just
 * before its nth change to the disk, or with half of that file written.
 */
process.title = 'marlzelk-server'
const [dataDir = '', diesAt = '0', how] = process.argv.slice(2)

const changes = ['makeFolder', 'create', 'link', 'remove', 'rename'] as const
let count = 0
const dying = (name: (typeof changes)[number]) => [
  name,
  (path: string, other: string) => {
    if (++count === Number(diesAt)) {
      if (name === 'create' && how === 'half') writeFileSync(path, other.slice(0, other.length / 2))
      process.kill(process.pid, 'SIGKILL')
    }
    return thisMachine.files[name](path, other)
  },
]
const files: MachineFiles = { ...thisMachine.files, ...Object.fromEntries(changes.map(dying)) }
const machine: Machine = { ...thisMachine, files }

let lease: ReturnType<typeof acquireDataDirLeaseForProcess> | undefined
const tasks = {
  take() {
    lease = acquireDataDirLeaseForProcess(dataDir, process.env, machine)
    const { ownerPid, delegated } = lease
    return { ownerPid, delegated, variables: Object.keys(process.env).filter((name) => name.includes('INTERNAL')) }
  },
  delegate: () => lease && 'utilityServerLeaseEnvironment' in lease && lease.utilityServerLeaseEnvironment(),
  release: () => lease?.release(),
}

process.on('message', (task: keyof typeof tasks) => {
  try {
    process.send?.({ done: tasks[task]() })
  } catch (error) {
    process.send?.({ refused: (error as Error).message })
  }
})
process.on('disconnect', () => process.exit())
process.send?.('here')
