/** The driver neither replaces itself nor tells anybody how it is used. */
export const QUIET_DRIVER = {
  CUA_DRIVER_RS_TELEMETRY_ENABLED: 'false',
  CUA_DRIVER_RS_UPDATE_CHECK: 'false',
} as const
