/** Where in the app a purchase was started, as the service counts them. */
export const CHECKOUT_SOURCES = [
  'app_card',
  'app_howto',
  'app_menu',
  'app_settings',
  'app_routines',
  'app_pages',
  'app_whats_new_pro',
  'app_whats_new_team',
  'app_onboarding',
  'update_popup',
] as const
export type CheckoutSource = (typeof CHECKOUT_SOURCES)[number]

/** Where in the app the person moves up: the usage meter, Settings, the card about room. */
export const UPGRADE_SOURCES = ['app_usage', 'app_settings', 'app_room'] as const
