const OWN_COMPUTER = ['localhost', '127.0.0.1', '[::1]']

export const isOwnComputer = ({ hostname }: URL) => OWN_COMPUTER.includes(hostname)

/** Whether nobody on the way to an address reads along: it is https, or never leaves this computer. */
export const isSafeAddress = (url: URL) => url.protocol === 'https:' || (url.protocol === 'http:' && isOwnComputer(url))
