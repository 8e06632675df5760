/** Takes a listener away again. Safe to call twice. */
export type Off = () => void

/** Listens to one named event; each event has its own detail. */
export type On<Events> = <Name extends keyof Events>(event: Name, run: (detail: Events[Name]) => void) => Off

/** An event whose listener may say no to what is about to happen. */
export interface Refusable {
  refuse(): void
}
