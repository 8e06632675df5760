import * as v from 'valibot'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { cleaner, cleanerInTurns, fittingEntries, fittingInTurns, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { BOTS_MAX, botName } from './elsewhere.ts'
import type { OtherPlace } from './two-places.ts'

const TEAMS_MAX = 20
const LOOK_MS = 10_000
/** Five hundred bots with all that their server says of each. */
const ANSWER_MAX_BYTES = 16 * 2 ** 20
const isTeam = (id: string): id is string => /^[A-Za-z0-9][\w-]{0,127}$/.test(id)

const bots = cleanerInTurns(
  v.objectAsync({ bots: fittingInTurns(v.object({ name: lenient(botName), hidden: v.optional(v.unknown()) })) }),
)
const names = v.pipe(
  v.array(v.unknown()),
  v.transform((all) => all.filter((one): one is string => v.is(botName, one)).slice(0, BOTS_MAX)),
)
const remembered = cleaner(
  v.object({ v: v.literal(1), teams: fittingEntries(v.object({ name: v.string(), bots: names }), isTeam) }),
)

interface Team {
  readonly id: string
  readonly name: string
  readonly origin?: string | undefined
}

/** The person's teams, whose bots other places may name. A team is only ever read, and hears of nothing. */
export function createTeamPlaces({
  teams,
  fetch,
  file,
}: {
  readonly teams: () => readonly Team[]
  /** With the window's sign-in at each team. */
  readonly fetch: Fetch
  readonly file: JsonFile
}): () => readonly OtherPlace[] {
  const load = () => {
    try {
      return remembered(file.read())?.teams ?? {}
    } catch {
      return {}
    }
  }
  return () => {
    const listed = teams().filter((team) => isTeam(team.id) && team.name.trim())
    return listed.slice(0, TEAMS_MAX).map((team) => ({
      key: `team:${team.id}`,
      name: team.name.trim(),
      kind: 'team' as const,
      async read() {
        const fresh = await readBots(team)
        if (!fresh) return load()[team.id]?.bots ?? null
        const ids = new Set(listed.map(({ id }) => id))
        // Teams that the person left make room for others.
        const kept = Object.entries(load()).filter(([id]) => ids.has(id) && id !== team.id)
        const teams = Object.fromEntries([...kept, [team.id, { name: team.name.trim(), bots: fresh }]])
        try {
          file.write({ v: 1, teams })
        } catch {
          // It is read again soon.
        }
        return fresh
      },
    }))
  }

  /** Nothing unless the team itself lists them: a sign-in page is no word of having none. */
  async function readBots({ origin }: Team): Promise<readonly string[] | undefined> {
    if (!origin) return undefined
    const answer = await ask(`${origin}/api/bots?messages=0`, {
      fetch,
      credentials: 'include',
      headers: { origin, ...BACKGROUND_HEADERS },
      wholeMs: LOOK_MS,
      maxBytes: ANSWER_MAX_BYTES,
    })
    const listed = answer.outcome === 'answer' && answer.ok ? (await bots(answer.json))?.bots : undefined
    return listed && [...new Set(listed.flatMap((bot) => (bot.hidden ? [] : (bot.name ?? []))))].slice(0, BOTS_MAX)
  }
}
