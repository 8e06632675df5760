/** By which pages move bots into teams. What answers them loads with the first question. */
export const TEAM_CHANNELS = [
  'cloud-send:teams',
  'cloud-send:team-move',
  'cloud-send:team-move-coded',
  'cloud-send:team-retry',
  'cloud-send:team-open',
  'cloud-send:team-bring',
  'cloud-send:team-bring-move',
  'cloud-send:team-bring-status',
] as const
export type TeamChannel = (typeof TEAM_CHANNELS)[number]
