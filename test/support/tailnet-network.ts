/** Imported before all others, it puts the test's own network on a tailnet, where this computer has this address. */
export const OWN_ADDRESS = '100.101.102.103'
process.env.KIV_TEST_NETWORK = [
  'ip link add tailscale0 type veth peer name tailscale1',
  `ip addr add ${OWN_ADDRESS}/32 dev tailscale0`,
  'ip link set tailscale0 up',
  'ip link set tailscale1 up',
  // Many networks use these addresses, too.
  'ip addr add 100.64.0.9/32 dev lo',
].join(' && ')
