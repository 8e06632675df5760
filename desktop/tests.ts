import { testTogether } from '../test/support/test-together.ts'

// The moves take as long as all others, and scripts run for real. Both have a process of their own.
testTogether(import.meta.dirname, { but: ['moves/**', 'places/ssh-servers/set-up/**'] })
