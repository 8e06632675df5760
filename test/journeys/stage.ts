import { answerLocally } from './local-sockets.ts'
import { makeUpTime } from './made-up-time.ts'
import { guardFiles } from './programs.ts'

// Whoever imports this gets it before the app and the places load, which take some of it as they find it.
makeUpTime()
guardFiles()
answerLocally()
// Each launch of an app listens for this process's end.
process.setMaxListeners(0)
