/** Where phones and other computers come, and where the app alone says what is to be. */
export const PORTS = { devices: 8810, control: 8811 }
