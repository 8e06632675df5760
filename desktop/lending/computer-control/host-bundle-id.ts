/** By which the driver knows the app that started it. */
export const HOST_BUNDLE_ID = 'com.marlzelk.app'
