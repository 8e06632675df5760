import type { AutomationKind } from '../../workspace/automations.ts'
import type { List } from './listed.ts'

const SHOWN_RUNS = 1_000

export const automations: List = ({ automations }, { move }) =>
  (move ? automations.all() : []).map(({ id, botId, title, prompt, every, from }) => {
    const kind = id.slice(0, id.indexOf(':')) as AutomationKind
    return {
      key: id,
      kind,
      label: title,
      bot: botId,
      parts: () => ({
        // Whether it is on is each place's own: it arrives switched off.
        def: { title, prompt, every, from },
        ...(kind === 'routine' && { runs: automations.pastRuns(id, SHOWN_RUNS).map((run) => run.id) }),
      }),
    }
  })
