/**
 * What a program is started by that leads others to a port of ours: where whoever starts it is killed, that port is anybody's,
 * and they would be given all that comes.
 */
export const ENDS_WITH_US = process.platform === 'linux' ? ['setpriv', '--pdeathsig', 'KILL', '--'] : []
