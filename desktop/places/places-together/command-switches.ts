import { type BotHome, isServerKey, type OwnServers } from './listed-bots.ts'
import type { TogetherSwitch } from './together-switch.ts'

/** Whether the bots of one place may run commands in another. */
export interface CommandSwitch {
  readonly from: string
  readonly to: string
  readonly on: boolean
  readonly state: string
}

/** The switches between My Cloud and the servers that are linked with it, each kept by the place where commands run. */
export interface CommandsBetween {
  read(): Promise<readonly CommandSwitch[]>
  set(from: string, to: string, on: boolean): Promise<readonly CommandSwitch[]>
}

/** This computer's own switch: whether the person's Clouds may run commands here. */
export interface LentCommands {
  on(): boolean
  /** Asks the person before it turns on. */
  set(on: boolean): Promise<unknown>
  /** For who has been asked already. */
  setUnasked(on: boolean): Promise<unknown>
}

/** What the person sets of commands between their places, from this computer's page alone. */
export function createCommandSwitches({
  choice,
  servers,
  lent,
  between,
  changed,
}: {
  choice: Pick<TogetherSwitch, 'offered' | 'active' | 'isOff'>
  servers: Pick<OwnServers, 'on' | 'knows'>
  /** Missing where commands can't be lent. */
  lent: () => LentCommands | undefined
  /** Missing while not every place works together. */
  between: () => CommandsBetween | undefined
  changed: () => void
}) {
  let heard: boolean | undefined

  function on(): boolean {
    try {
      return lent()?.on() === true
    } catch {
      return false
    }
  }
  const switches = (asking: BotHome) =>
    asking === 'computer' && choice.active() && servers.on() ? between() : undefined

  return {
    on,
    async setCommands(asking: BotHome, value: boolean): Promise<boolean> {
      const lending = lent()
      if (asking !== 'computer' || !choice.offered() || !lending)
        throw new Error("Turn this from this computer's page.")
      await lending.set(value)
      changed()
      return on()
    },
    /** Lending says how it stands now. */
    commandsChanged(value: boolean) {
      if (value === heard) return
      heard = value
      if (choice.offered()) changed()
    },
    commandsBetween: async (asking: BotHome) => (await switches(asking)?.read()) ?? [],
    async setCommandsBetween(asking: BotHome, from: string, to: string, value: boolean) {
      const rows = switches(asking)
      const lending = lent()
      if (rows && lending && from === 'cloud' && to === 'computer' && !choice.isOff('cloud')) {
        await lending.setUnasked(value)
        changed()
        return rows.read()
      }
      const server = from === 'cloud' ? to : to === 'cloud' ? from : undefined
      const isListed = isServerKey(server) && servers.knows(server) && !choice.isOff(server) && !choice.isOff('cloud')
      if (!rows || !isListed) throw new Error("Choose this from Settings on this computer's page.")
      const next = await rows.set(from, to, value)
      changed()
      return next
    },
  }
}
export type CommandSwitches = ReturnType<typeof createCommandSwitches>
