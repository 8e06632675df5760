import { speakMcp } from '../desktop/lending/jobs/programs/speak-mcp.ts'

/** The MCP server "notes", for Clouds to keep for this computer: it counts its calls, and tells where and with what it runs. */

const { NOTES_PAGES = '2', NOTES_BYTES = '0', TOKEN = 'no token' } = process.env
let calls = 0

speakMcp({
  initialize: () => ({ protocolVersion: '2025-03-26', serverInfo: { name: 'notes', version: '1' } }),
  'tools/list'({ cursor = '1' }) {
    const page = Number(cursor)
    const tool = { name: page === 1 ? 'search' : `page-${page}`, description: 'x'.repeat(Number(NOTES_BYTES)) }
    return { tools: [tool], ...(page < Number(NOTES_PAGES) && { nextCursor: String(page + 1) }) }
  },
  'tools/call'({ name, arguments: asked, _meta: about }) {
    calls += 1
    if (name === 'fail') throw new Error(`no note for ${TOKEN}`)
    if (name === 'exit') process.exit()
    if (name === 'wait') return new Promise(() => {})
    const said = { calls, pid: process.pid, folder: process.cwd(), token: TOKEN, asked, about }
    return { content: [{ type: 'text', text: JSON.stringify(said) }], isError: false }
  },
})
