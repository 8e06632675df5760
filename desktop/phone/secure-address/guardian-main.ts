import { guardianArguments, runGuardian } from './guardian.ts'

// Whoever ends this program by hand means its connector, too.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.stdin.destroy())

try {
  process.exit(await runGuardian(guardianArguments(process.argv.slice(2))))
} catch {
  process.exit(1)
}
