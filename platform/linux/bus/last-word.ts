import { createBus, sessionBusAddress } from './bus.ts'
import { createNotes } from './notes.ts'

/** Tells the person why the app ends where it can't even draw a message box. Settles soon, whatever comes of it. */
export async function lastWord(
  { env, ...about }: { app: string; entry: string; icon: string; env: NodeJS.ProcessEnv },
  why: string,
) {
  const bus = createBus({ address: sessionBusAddress(env), log() {} })
  const note = await createNotes({ bus, ...about }).note({ title: about.app, body: why })
  if (note)
    await new Promise<unknown>((done) => {
      note.on('shown', done)
      note.on('failed', done)
    })
  await bus.close()
}
