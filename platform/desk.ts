import type { DeskTexts } from './desk-texts.ts'
import type { Off, On } from './events.ts'
import type { Point } from './geometry.ts'
import type { Picture } from './pictures.ts'
import type { AppWindow } from './windows.ts'

/** What the desktop around the app offers: questions, menus, files, notes. */
export interface Desk {
  /** Answers the pressed button's index; closing the box is its cancel button. A signal closes it too. */
  ask(question: Question, over?: AppWindow, signal?: AbortSignal): Promise<number>
  /** Settles once the questions that wait for their answers have them; undefined where none does. */
  asking(): Promise<unknown> | undefined
  /** One existing or new folder; undefined when cancelled. */
  pickFolder(options: FolderPick, over?: AppWindow): Promise<string | undefined>
  /** Where to save; the person has agreed to replace what is there. Undefined when cancelled. */
  pickSavePath(options: SavePick, over?: AppWindow): Promise<string | undefined>
  /** The words of the layer's own boxes, for all that open from now on. */
  setTexts(texts: DeskTexts): void
  /** The menu of the whole app. Its accelerators work in every window, also those of hidden items. */
  setAppMenu(items: readonly MenuItem[]): void
  /** Settles when the menu is closed, whether something was chosen or not. Without a point it opens at the pointer. */
  popUpMenu(items: readonly MenuItem[], over: AppWindow, at?: Point): Promise<void>
  /** Undefined where there can be none. One that is there may not show: its panel can come later, or never. */
  addTray(icon: Picture, tooltip: string): Promise<Tray | undefined>
  /** Whether notes can be shown here, as far as that can be told without showing one. */
  showsNotes(): Promise<boolean>
  /** Undefined where notes can't be shown. Keep the note for as long as its events count. */
  note(text: NoteText): Promise<Note | undefined>
  /** 0 takes the count away. */
  setBadge(count: number): void
  readonly clipboard: Clipboard
  /** An address, in the person's browser. Fails when nothing takes it. No other user here learns a web address. */
  openLink(url: string): Promise<void>
  /** A file or folder, in its usual app. Answers "" or the reason it didn't open. */
  openPath(path: string): Promise<string>
  /** Shows it in the file manager. */
  reveal(path: string): void
  /** With `as`, a file goes only while it is still of that size and time, and this fails otherwise. */
  trash(path: string, as?: FileState): Promise<void>
  /** What can be captured, each with a picture no larger than asked; 0 by 0 for none. */
  screens(thumbnail: { readonly width: number; readonly height: number }): Promise<Screen[]>
  /** A key chord that works in every app. False when somebody else has it, or this desktop has none. */
  claimShortcut(accelerator: string, run: () => void): Off | false
}

/** By which it is told whether anybody has touched a file. */
export interface FileState {
  readonly size: number
  readonly mtimeMs: number
}

export interface Question {
  readonly kind: 'question' | 'warning' | 'info' | 'error'
  readonly title?: string
  readonly message: string
  readonly detail?: string
  readonly buttons: readonly string[]
  /** The button that Enter presses. */
  readonly preferred?: number
  /** The button that Escape, and closing the box, presses; without it they answer -1. */
  readonly cancel?: number
}

export interface FolderPick {
  readonly title: string
  readonly button?: string
  readonly startIn?: string
}

export interface SavePick extends FolderPick {
  readonly message?: string
  readonly name: string
  readonly filters?: readonly { readonly name: string; readonly extensions: readonly string[] }[]
}

export interface MenuItem {
  readonly id?: string
  readonly label?: string
  /** A second line under the label (macOS). */
  readonly sublabel?: string
  readonly kind?: 'separator' | 'checkbox' | 'radio'
  /** Something the layer itself does to the focused page or window, in place of `click`. */
  readonly role?: MenuRole
  readonly checked?: boolean
  readonly enabled?: boolean
  readonly visible?: boolean
  readonly icon?: Picture
  /** Such as "CmdOrCtrl+Shift+N". */
  readonly accelerator?: string
  readonly items?: readonly MenuItem[]
  readonly click?: () => void
}

export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'togglefullscreen'
  | 'minimize'
  | 'zoom'
  | 'close'
  | 'quit'
  | MacRole

/** What macOS itself does for an app; elsewhere these do nothing. */
type MacRole =
  | 'about'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'front'
  | 'showSubstitutions'
  | 'toggleSmartQuotes'
  | 'toggleSmartDashes'
  | 'toggleTextReplacement'
  | 'startSpeaking'
  | 'stopSpeaking'

export interface Tray {
  alive(): boolean
  /** Whether it shows anywhere now. Its panel can come later, or never. */
  isSeen(): Promise<boolean>
  setTooltip(text: string): void
  /** macOS: some words beside the icon. */
  setTitle(text: string): void
  setMenu(items: readonly MenuItem[]): void
  onClick(run: () => void): Off
  remove(): void
}

export interface NoteText {
  readonly title: string
  readonly body: string
  readonly silent?: boolean
  readonly picture?: Picture
}

export interface Note {
  close(): void
  readonly on: On<NoteEvents>
}

export interface NoteEvents {
  shown: undefined
  failed: NoteFailure
  click: undefined
  closed: undefined
}

export interface NoteFailure {
  /** In the desktop's own words. */
  readonly reason: string
  /** It had the note and said no. Otherwise it may just have been away. */
  readonly refused: boolean
}

export interface Clipboard {
  /** The kinds on offer, such as "text/plain" and "image/png". */
  formats(): Promise<string[]>
  readText(): Promise<string>
  writeText(text: string): Promise<void>
  writePicture(picture: Picture): Promise<void>
}

export interface Screen {
  readonly id: string
  readonly name: string
  readonly displayId: string
  readonly thumbnail: Picture
}
