import type { Fetch } from '../ground/requests.ts'

interface Asked {
  readonly url: string
  readonly method: string | undefined
  readonly headers: readonly (readonly [string, string])[]
  readonly body: Uint8Array<ArrayBuffer> | string | null
}
interface Said {
  readonly status: number
  readonly headers: readonly (readonly [string, string])[]
  readonly hasBody: boolean
}

type Reader = ReadableStreamDefaultReader<Uint8Array>

/** Only the app's main process has the window's sign-in. It sends the requests of another one, and hands on what comes. */
export function sendForOther(fetch: Fetch) {
  const running = new Map<number, { readonly ended: AbortController; readonly reader?: Reader }>()
  function drop(id: number) {
    running.get(id)?.ended.abort()
    running.delete(id)
  }
  return {
    async request(id: number, { url, headers, ...init }: Asked): Promise<Said> {
      const ended = new AbortController()
      running.set(id, { ended })
      let reader: Reader | undefined
      try {
        const answer = await fetch(url, {
          ...{ ...init, redirect: 'error', credentials: 'include', cache: 'no-store' },
          headers: headers.map(([name, value]) => [name, value]),
          signal: ended.signal,
        })
        reader = answer.body?.getReader()
        return { status: answer.status, headers: [...answer.headers], hasBody: reader !== undefined }
      } finally {
        if (reader) running.set(id, { ended, reader })
        else running.delete(id)
      }
    },
    /** The next part, once it is wanted: a slow disk has no need of a full memory. */
    async read(id: number): Promise<Uint8Array | undefined> {
      let isOver = true
      try {
        const part = await running.get(id)?.reader?.read()
        isOver = part?.done !== false
        return part?.value
      } finally {
        if (isOver) running.delete(id)
      }
    },
    drop,
    end() {
      for (const id of running.keys()) drop(id)
    },
  }
}
export type SentForOther = Omit<ReturnType<typeof sendForOther>, 'end'>

/** A fetch over that process. */
export function fetchByOther({
  request,
  read,
  drop,
}: { [Name in keyof SentForOther]: Asking<SentForOther[Name]> }): Fetch {
  let count = 0
  return async (url, { method, headers, body, signal }) => {
    signal?.throwIfAborted()
    count += 1
    const id = count
    const ended = Promise.withResolvers<never>()
    ended.promise.catch(() => {})
    signal?.addEventListener('abort', () => {
      ended.reject(signal.reason)
      void drop(id).catch(() => {})
    })
    const asked = { url, method, headers: [...new Headers(headers)], body: (body ?? null) as Asked['body'] }
    const said = await Promise.race([request(id, asked), ended.promise])
    const content = new ReadableStream<Uint8Array>(
      {
        async pull(stream) {
          const part = await Promise.race([read(id), ended.promise])
          if (part) stream.enqueue(part)
          else stream.close()
        },
        cancel: () => drop(id),
      },
      { highWaterMark: 0 },
    )
    return new Response(said.hasBody ? content : null, {
      status: said.status,
      headers: said.headers.map(([name, value]) => [name, value]),
    })
  }
}
type Asking<Done extends (...values: never[]) => unknown> = (
  ...values: Parameters<Done>
) => Promise<Awaited<ReturnType<Done>>>
