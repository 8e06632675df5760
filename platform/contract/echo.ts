// A child that posts back all it hears, and exits with 7 when it hears "end".
process.on('message', (message) => {
  if (message === 'end') process.exit(7)
  process.send?.(message)
})
