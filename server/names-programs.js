#!/usr/bin/env node
/**
 * Plays the system's program that names the one in front, as macOS writes it: each second the next of three. A word of the
 * person's own is in each name, which nobody is to hear.
 */
const names = ['Microsoft Excel', 'Cursor', 'Slack'].map((program) => `/Quetzalcoatl/${program}`)
let turns = 0

// The app that reads this is gone.
process.stderr.on('error', () => process.exit())
setInterval(() => process.stderr.write(`${names[turns++ % names.length]}\n`), 1_000)
