import type { List } from './listed.ts'

/** Skills that belong to no single bot. */
export const sharedSkills: List = ({ workspace }, { move }) =>
  (['library-skill', 'imported-skill'] as const).flatMap((kind) =>
    (move ? workspace.sharedSkills(kind).all() : []).map(({ id, ...skill }) => ({
      key: `${kind}:${id}`,
      kind,
      label: id,
      id,
      parts: () => ({ text: skill }),
    })),
  )
