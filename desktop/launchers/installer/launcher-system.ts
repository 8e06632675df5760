import type { Picture } from '../../../platform/pictures.ts'
import type { OwnLauncher } from '../../../platform/windows.ts'

type LauncherKind = 'bundle' | 'shortcut' | 'desktop-entry'

export interface Launcher {
  readonly id: string
  /** What the person reads. */
  readonly name: string
  /** An icon file. It may be gone by now. */
  readonly icon: string | undefined
  /** Linux: the class of the app's windows, by which taskbars know them. */
  readonly windowClass?: string | undefined
}

/** How launchers are made on one system. */
export interface LauncherSystem {
  readonly kind: LauncherKind
  /** Of a launcher's file name. */
  readonly ending: string
  /** Where the person's launchers lie. */
  readonly folder: string
  /** What starts the app, where launchers name it: they are written again once it lies elsewhere. */
  readonly target?: string
  /** What a write that was cut off leaves beside a launcher. */
  readonly leftovers?: RegExp
  /** A launcher's file, where that isn't named after the app: then two apps may have the same name. */
  fileOf?(id: string): string
  readonly icon: {
    /** Of the square picture that it is made from. */
    readonly side: number
    /** Where icons stay for as long as their launchers. Without it, each launcher has one inside. */
    readonly folder?: string
    /** Answers the new file. */
    make(id: string, png: Uint8Array): Promise<string>
    inside?(launcher: string): string
  }
  /** Whether the launcher at this path says that it is this app's. */
  isOf(path: string, id: string): Promise<boolean>
  /** False when something else has come to lie there. */
  write(path: string, launcher: Launcher & { readonly onDesktop: boolean }): Promise<boolean>
  /** Another app's windows never have this class. */
  windowClass?(app: { readonly id: string; readonly name: string }, others: readonly (string | undefined)[]): string
  /** How the app's window shows that it is this launcher's. */
  taskbar?(launcher: Launcher, readPicture: (file: string) => Picture): OwnLauncher
}

/** Runs a program of the system. Answers what it prints, and fails when the program does. */
export type Run = (program: string, args: readonly string[]) => Promise<string>
