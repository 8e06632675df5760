import { testTogether } from '../test/support/test-together.ts'

testTogether(import.meta.dirname)
