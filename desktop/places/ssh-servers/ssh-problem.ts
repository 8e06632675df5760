/** What ssh says, in any case, and what that means. The first that fits counts. */
const WORDS = [
  ['hostKey', /remote host identification has changed|host key verification failed/i],
  ['auth', /permission denied|too many authentication failures|no mutual signature/i],
  ['resolve', /could not resolve hostname|name or service not known|nodename nor servname/i],
  ['refused', /connection refused/i],
  [
    'unreachable',
    /timed out|no route to host|network is unreachable|connection closed by|closed by remote host|connection reset/i,
  ],
] as const

export type SshProblem = (typeof WORDS)[number][0] | 'other'

/** Why ssh couldn't connect, by its own words. */
export const sshProblem = (said: string): SshProblem => WORDS.find(([, phrases]) => phrases.test(said))?.[0] ?? 'other'
