import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { type Record, readControl } from './control.ts'
import { environmentId } from './environment-id.ts'
import type { createOwner } from './owner.ts'
import { PAGE } from './page.ts'

interface Needs {
  readonly dataDir: string
  readonly port: number
  readonly owner: ReturnType<typeof createOwner>
  readonly record: Record
  readonly env: NodeJS.ProcessEnv
}

interface Route {
  readonly at: string
  /** Only for this desktop's owner. */
  readonly owned?: true
  answer(request: { body: string }): { status?: number; body: unknown }
}

export function createRoutes({ dataDir, port, owner, record, env }: Needs): RequestListener {
  const config = () => JSON.parse(readOr(join(dataDir, 'config.json'), '{}'))
  const launches: unknown[] = []

  const routes: Route[] = [
    {
      at: 'GET /api/health',
      answer: () => ({ body: { app: 'marlzelk', pid: readControl(dataDir).pid ?? process.pid, static: true } }),
    },
    {
      at: 'GET /.well-known/marlzelk/environment',
      answer: () => ({
        body: { environmentId: environmentId(dataDir), label: hostname(), version: env.KIV_APP_VERSION },
      }),
    },
    { at: 'GET /api/move/freeze', owned: true, answer: () => ({ body: { busy: null } }) },
    { at: 'GET /api/brand', answer: () => ({ body: { branded: false } }) },
    { at: 'GET /api/config', owned: true, answer: () => ({ body: config() }) },
    // The desktop stores the keys that it sends; nothing here calls a provider with them.
    { at: 'PUT /api/config', owned: true, answer: () => ({ body: { ok: true } }) },
    { at: 'POST /api/config/reload', owned: true, answer: () => ({ body: { ok: true, config: config() } }) },
    { at: 'POST /api/auth/stream-ticket', owned: true, answer: () => ({ body: { ticket: randomUUID() } }) },
    {
      at: 'POST /api/diagnostics/launch',
      owned: true,
      answer({ body }) {
        const part = JSON.parse(body)
        if (part.launchId !== env.KIV_DESKTOP_LAUNCH_ID) return { status: 409, body: { error: 'another launch' } }
        launches.push(part)
        return { body: { ok: true } }
      },
    },
  ]

  return async (request, response) => {
    const { method, url = '/', headers } = request
    record('request', { method, url, headers })
    const path = URL.parse(url, 'http://127.0.0.1')?.pathname ?? url
    const own = `http://127.0.0.1:${port}`
    if (headers.origin && headers.origin !== own) return send(response, 403, { error: 'another origin' })

    const canned = readControl(dataDir).answers[path]
    if (canned) return send(response, canned.status, canned.body)
    const route = routes.find(({ at }) => at === `${method} ${path}`)
    if (!route && method === 'GET' && !path.startsWith('/api/')) return sendPage(response)
    if (!route) return send(response, 404, { error: 'no such route' })
    if (route.owned && !owner.asks(headers)) return send(response, 401, { error: 'only for this computer’s owner' })
    try {
      const { status = 200, body } = route.answer({ body: await read(request) })
      send(response, status, body)
    } catch (error) {
      send(response, 400, { error: (error as Error).message })
    }
  }
}

function send(response: ServerResponse, status: number, body: unknown) {
  response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' })
  response.end(JSON.stringify(body))
}

function sendPage(response: ServerResponse) {
  response.writeHead(200, {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy':
      "default-src 'self'; connect-src *; style-src 'unsafe-inline'; script-src 'unsafe-inline'",
  })
  response.end(PAGE)
}

async function read(request: IncomingMessage): Promise<string> {
  let text = ''
  for await (const chunk of request.setEncoding('utf8')) text += chunk
  return text
}

function readOr(path: string, missing: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return missing
  }
}
