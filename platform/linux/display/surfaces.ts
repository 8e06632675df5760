import type { Display } from './display.ts'
import { createEngineSurface, type EngineSurface } from './engine-surface.ts'
import { watchPresses } from './presses.ts'
import type { Surface, Surfaces } from './surface.ts'

interface ResourceExtension {
  readonly ClientIdMask: { readonly LocalClientPID: number }
  QueryClientIds(
    specs: readonly { client: number; mask: number }[],
    done: (error: Error | null, ids: { value: number[] }[]) => unknown,
  ): void
}

export interface EngineSurfaces extends Surfaces {
  /** Windows of this process are caught from now on. Call it right after the engine's start. */
  engineStarted(pid: number): void
}

/** Catches the engine's windows as they are made and keeps them out of sight until a page claims them. */
export async function createSurfaces({ display }: { display: Display }): Promise<EngineSurfaces> {
  const { X, root, atoms } = display
  const resources = await display.extension<ResourceExtension>('res')
  const caught = new Map<number, EngineSurface>()
  const claims = new Map<string, (surface: Surface) => void>()
  let engine = 0
  const engineClients = new Set<number>()

  // Never shown itself. A page runs and draws in there all the same, and the engine can't give it the keyboard, which
  // it tries with each new page where there is no window manager.
  const parking = X.AllocID()
  X.CreateWindow(parking, root, -10, -10, 1, 1, 0, 0, 0, 0, { overrideRedirect: true })

  display.on(root, (event) => {
    if (event.name !== 'CreateNotify' || !engine || caught.has(event.wid)) return
    const { wid, overrideRedirect } = event
    const client = display.clientOf(wid)
    // The engine shows its windows within 30 ms, so those of a known client are taken without a question. Its first
    // ones are never shown, and come early enough to know the client by.
    if (engineClients.has(client)) return overrideRedirect ? undefined : take(wid)
    if (overrideRedirect && engineClients.size) return
    ownerOf(wid).then((pid) => {
      if (pid !== engine) return
      engineClients.add(client)
      if (!overrideRedirect) take(wid)
    })
  })

  const onPress = await watchPresses({ display })
  onPress(() => {
    const parents = new Set([...caught.values()].map((surface) => surface.parent()))
    for (const parent of parents) {
      X.QueryPointer(parent, (error, at) => {
        if (!error) caught.get(at.child)?.pressed()
        return true
      })
    }
  })

  return {
    onPress,
    engineStarted(pid) {
      engine = pid
      engineClients.clear()
      claims.clear()
      // On a busy machine its first windows are there by now, perhaps in a window manager's frame.
      void takeFrom(root, 2)
    },
    claim: (title) =>
      new Promise((settle) => {
        claims.set(title, settle)
        for (const { id } of caught.values()) match(id)
      }),
  }

  async function takeFrom(parent: number, depth: number): Promise<void> {
    const tree = await display.ask<{ children: number[] }>((done) => X.QueryTree(parent, done)).catch(() => undefined)
    const others = tree?.children.filter((id) => !display.owns(id) && !caught.has(id)) ?? []
    await Promise.all(
      others.map(async (id) => {
        if ((await ownerOf(id).catch(() => undefined)) === engine) {
          engineClients.add(display.clientOf(id))
          if (!caught.has(id)) take(id)
        } else if (depth > 1) await takeFrom(id, depth - 1)
      }),
    )
  }

  async function ownerOf(window: number): Promise<number | undefined> {
    const ids = await display
      .ask<{ value: number[] }[]>((done) => {
        if (!resources) return done(null, [])
        resources.QueryClientIds([{ client: window, mask: resources.ClientIdMask.LocalClientPID }], done)
      })
      .catch(() => [])
    // The server knows no process of a client on another machine or in a container, but the window may name it.
    return ids[0]?.value[0] ?? (await display.property(window, atoms._NET_WM_PID))?.readUInt32LE()
  }

  function take(id: number) {
    const surface = createEngineSurface({ display, id, parking })
    caught.set(id, surface)
    surface.onTitle(() => match(id))
    const off = display.on(id, (event) => {
      if (event.name !== 'DestroyNotify' || event.wid !== id) return
      off()
      caught.delete(id)
    })
    match(id)
  }

  async function match(id: number) {
    if (!claims.size) return
    const title = (await display.property(id, atoms._NET_WM_NAME))?.toString()
    const settle = title === undefined ? undefined : claims.get(title)
    const surface = caught.get(id)
    if (!title || !settle || !surface) return
    claims.delete(title)
    settle(surface)
  }
}
