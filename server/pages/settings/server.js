import { facts, group, operation } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { ask } from '../shared/server.js'

export default ({ fwb, place }) => [
  group(
    place.atHome ? 'This computer’s server' : place.label,
    undefined,
    facts(async () => {
      const [{ environmentId, label, version }, { pid }] = await Promise.all([
        ask('GET /.well-known/marlzelk/environment'),
        ask('GET /api/health'),
      ])
      return {
        Address: location.origin,
        Name: label,
        Version: version ?? 'in development',
        Data: environmentId,
        Process: pid,
      }
    }),
    fwb?.relaunch && operation('Start the app again', () => fwb.relaunch()),
    h('a', { class: 'quiet', href: `${location.origin}/old` }, 'A page of an older release'),
  ),
  place.owner &&
    group(
      'Let somebody in',
      'A code signs in one device, once, within ten minutes.',
      operation('Make a code', async () => {
        const { code } = await ask('POST /api/auth/pairing', {})
        return `${code}\n${location.origin}/pair#code=${code}`
      }),
    ),
  !place.atHome &&
    group(
      'Sign out',
      undefined,
      operation('Sign out here', async () => {
        await ask('POST /api/auth/logout', {})
        location.replace('/pair')
      }),
    ),
]
