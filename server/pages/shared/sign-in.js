/** Begins a sign-in from one of the app's own pages. The browser goes on with it, unless it had nothing to open. */
export async function signIn({ home, cloudAccount }) {
  await home.signIn()
  const { status } = await cloudAccount.state()
  if (status === 'signed-out') throw new Error('The service doesn’t answer. Please try again later.')
  return 'Your browser asks you the rest.'
}
