import type { WaysHome } from '../move.ts'
import { homeEnded } from './ended.ts'
import { homeGone } from './gone.ts'
import { homeLives } from './home-lives.ts'
import { keepHere } from './keep-here.ts'
import { switchBack } from './switch-back.ts'

/** How bots come home to this computer from the Cloud that they moved to. */
export const waysHome: Omit<WaysHome, 'byThemselves' | 'nextLook'> = {
  ended: homeEnded,
  gone: homeGone,
  lives: homeLives,
  switchBack,
  keepHere,
}
