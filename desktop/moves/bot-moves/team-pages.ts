import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import type { Clock } from '../../ground/clock.ts'
import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import { sentence } from '../cloud-send/outcome.ts'
import { bringableBots, createKeptList } from './cloud-bots.ts'
import { MovingElsewhere } from './move-engine.ts'
import { ID } from './move-record.ts'
import { moveTeams } from './move-teams.ts'
import type { TeamChannel } from './team-channels.ts'
import type { TeamMoves } from './team-moves.ts'

/** Which page asked, as the app itself saw it when the question came. */
export interface Asking {
  readonly page: 'local' | 'cloud' | undefined
  /** Of the place on screen, when its own page asks. */
  readonly origin: string | undefined
}

export interface ConfirmWords {
  readonly message: string
  readonly detail: string
  /** To agree, and to cancel. */
  readonly buttons: readonly [string, string]
}

interface TeamPagesNeeds {
  readonly moves: Pick<TeamMoves, 'start' | 'retry' | 'view'>
  readonly state: () => CloudAccountState | undefined
  /** Signs in at My Cloud, to read its bots. Nothing while there is none. */
  readonly openMyCloud: () => Promise<OwnerSession> | undefined
  /** Asked by the app itself: the page belongs to the team. */
  readonly confirm: (words: ConfirmWords) => Promise<boolean>
  readonly openTeam: (team: { readonly id: string; readonly name: string }) => unknown
  readonly clock?: Clock
  readonly t: NativeText
}

/** Why a move doesn't start, for pages that know the code and for those that only know English. */
class Refusal extends Error {
  readonly code: string
  readonly params: Readonly<Record<string, string>>

  constructor(code: 'notInTeam' | 'notABot' | 'movingElsewhere', params: Readonly<Record<string, string>> = {}) {
    super(englishText.t(`teamMove.refused.${code}`, params))
    this.code = code
    this.params = params
  }
}

/** Pages that move bots into teams: My Cloud's, which is the person's own, and a team's, which may only ask. */
export function createTeamPages({ moves, state, openMyCloud, confirm, openTeam, clock, t }: TeamPagesNeeds) {
  const teams = () => moveTeams(state())
  const shown = ({ id, name, ready }: ReturnType<typeof teams>[number]) => ({ id, name, ready })
  /** The team whose own page asks. */
  const asks = ({ origin }: Asking) => teams().find((team) => origin !== undefined && team.origin === origin)

  const bots = createKeptList(async () => {
    const opening = openMyCloud()
    if (!opening) return []
    const session = await opening
    try {
      const { ok, body } = await session.call('GET', '/api/bots?messages=0')
      if (!ok) throw new Error(t('native.teamMove.homeNoAnswer'))
      return bringableBots(body)
    } finally {
      await session.close().catch(() => {})
    }
  }, clock)

  let isAsking = false
  /** One question at a time: a page can ask for many moves in a single click. */
  async function agrees(names: { readonly bot: string; readonly team: string }): Promise<boolean> {
    if (isAsking) return false
    isAsking = true
    try {
      return await confirm(confirmWords(names, t))
    } finally {
      isAsking = false
    }
  }

  function start(bot: unknown, teamId: unknown, name: unknown) {
    const team = teams().find(({ id }) => id === teamId)
    if (!team) throw new Refusal('notInTeam')
    if (typeof bot !== 'string' || !ID.test(bot)) throw new Refusal('notABot')
    try {
      return moves.start({ id: bot, name: sentence(name) ?? 'This bot' }, team)
    } catch (error) {
      if (!(error instanceof MovingElsewhere)) throw error
      throw new Refusal('movingElsewhere', { bot: error.bot, team: error.team })
    }
  }

  type Answer = (asking: Asking, ...given: unknown[]) => unknown
  const channels: Readonly<Record<TeamChannel, Answer>> = {
    'cloud-send:teams': ({ page }) => ({ teams: page === 'cloud' ? teams().map(shown) : [] }),
    'cloud-send:team-move': onMyCloud('cloud-send:team-move', start),
    'cloud-send:team-move-coded': onMyCloud('cloud-send:team-move-coded', (bot, teamId, name) => {
      try {
        return { view: start(bot, teamId, name) }
      } catch (error) {
        if (!(error instanceof Refusal)) throw error
        const { code, params, message } = error
        return { refused: { code, params, message } }
      }
    }),
    'cloud-send:team-retry': onMyCloud('cloud-send:team-retry', () => {
      void moves.retry()
      return moves.view()
    }),
    'cloud-send:team-open': onMyCloud('cloud-send:team-open', (teamId) => {
      const team = teams().find(({ id }) => id === teamId)
      if (!team) throw new Refusal('notInTeam')
      void openTeam({ id: team.id, name: team.name })
    }),

    async 'cloud-send:team-bring'(asking) {
      const team = asks(asking)
      return team ? { team: shown(team), bots: await bots.get().catch(() => []) } : { bots: [] }
    },
    async 'cloud-send:team-bring-move'(asking, botId) {
      const team = asks(asking)
      if (!team?.ready) throw new Error(t('native.teamMove.openTeam'))
      const bot = (await bots.get()).find(({ id, stays }) => id === botId && !stays)
      if (!bot) throw new Error(t('teamMove.refused.notABot'))
      const started = await agrees({ bot: bot.name, team: team.name })
      if (started) {
        moves.start({ id: bot.id, name: bot.name }, team)
        bots.drop()
      }
      return { started, move: moves.view() }
    },
    'cloud-send:team-bring-status'(asking) {
      const view = moves.view()
      return view && view.team.id === asks(asking)?.id ? view : null
    },
  }
  return channels
}

function onMyCloud(channel: TeamChannel, run: (...given: unknown[]) => unknown) {
  return ({ page }: Asking, ...given: unknown[]) => {
    if (page !== 'cloud') throw new Error(`${channel} is only available on My Cloud in this app`)
    return run(...given)
  }
}

/** The words of the page's own question, so that both read alike. */
function confirmWords(names: { readonly bot: string; readonly team: string }, t: NativeText): ConfirmWords {
  const say = (text: string) => t(`teamMove.${text}`, names)
  return {
    message: say('title'),
    detail: ['yours', 'goes', 'private', 'staysOnMyCloud', 'dataStays', 'noWayBack'].map(say).join('\n\n'),
    buttons: [say('confirm'), t('native.common.cancel')],
  }
}
