import { testTogether } from '../../test/support/test-together.ts'

// Each step of a move is on the disk before the next, which takes longer than all else in these tests.
if (process.env.IN_MEMORY) process.env.TMPDIR = process.env.IN_MEMORY
testTogether(import.meta.dirname)
