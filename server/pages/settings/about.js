import { action, fact, group } from '../shared/controls.js'
import { closesForAMoment } from '../shared/moment.js'
import { ownUpdates } from './own-updates.js'

export default ({ fwb, place }) => [
  group(undefined, undefined, fact('Version', fwb.app.version), ...(fwb.updater ? ownUpdates(fwb.updater) : [])),
  (place.atHome || fwb.openLogsFolder) &&
    group(
      'When something is wrong',
      undefined,
      place.atHome &&
        action(
          'The app hangs, or does odd things',
          'Start it again',
          () => {
            closesForAMoment('One moment', 'The app closes and opens again.')
            return fwb.relaunch()
          },
          { about: 'Nothing that you wrote is lost.' },
        ),
      fwb.exportDiagnostics &&
        action('A report for whoever helps you', 'Save…', () =>
          fwb.exportDiagnostics().then((path) => path && 'It is saved.'),
        ),
      fwb.openLogsFolder && action('Log files', 'Show', () => fwb.openLogsFolder().then(shown)),
    ),
]

/** Not every computer has a program that opens folders. */
function shown({ opened, folder }) {
  if (!opened) throw new Error(`The folder didn’t open. The files are in ${folder}`)
}
