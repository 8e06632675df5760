import { entry } from './controls.js'

/** Adding a server: one field takes its address, or the link that it gives to whoever signs in. */
export const newServer = (connect, { main, asked, suggestions } = {}) =>
  entry(
    'A server',
    'Connect',
    ({ link, ...chosen }) => connect(link.trim(), chosen),
    { link: { label: 'Its address, or the link that you were given', placeholder: 'https://', suggestions }, ...asked },
    { about: 'Your own, or one that somebody lets you into.', main },
  )
