/**
 * Imported before all others, it keeps the tests of ordinary users out of a network of their own, where root's files are
 * nobody's: the app runs no program that may be anybody's.
 */
process.env.KIV_TEST_REAL_OWNERS = '1'
