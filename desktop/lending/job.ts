/** What a server asks of this computer, and what it hears back: a job's form, for whoever fetches jobs and whoever does them. */

export interface SharedJob {
  readonly id: string
  readonly operation: SharedOperation
  /** The bot that asks. */
  readonly by?: { readonly name: string; readonly color?: string | undefined } | undefined
}

const FILE_ACTIONS = ['list_files', 'read_file', 'write_file', 'edit_file', 'append_file', 'delete_file'] as const
/** All that can be asked for. `jobs/shared-computer-access.ts` does it, and `shown/activity-page.ts` has the person's words for it. */
export const ACTIONS = [
  ...FILE_ACTIONS,
  'run_command',
  'computer_tools',
  'computer_call',
  'mcp_tools',
  'mcp_call',
] as const
export type FileAction = (typeof FILE_ACTIONS)[number]
export type SharedAction = (typeof ACTIONS)[number]

/** Its form has been checked. Whether it may be done is for the grant alone to say. */
export interface SharedOperation {
  /** The grant's. */
  readonly computer_id: string
  readonly action: SharedAction
  readonly folder_id?: string | undefined
  /** Below that folder, with "/" between its parts. */
  readonly path?: string | undefined
  readonly content?: string | undefined
  /** Of `content`, or of what is read. */
  readonly encoding?: 'utf8' | 'base64' | undefined
  /** Of the file as the bot last read it. */
  readonly expected_sha256?: string | undefined
  readonly old_text?: string | undefined
  readonly new_text?: string | undefined
  readonly command?: string | undefined
  readonly timeout_seconds?: number | undefined
  readonly tool_name?: string | undefined
  readonly arguments?: Readonly<Record<string, unknown>> | undefined
  readonly server?: Readonly<Record<string, unknown>> | undefined
  readonly caller?: Readonly<Record<string, unknown>> | undefined
}

export interface SharedFolder {
  readonly id: string
  /** By which bots know it. */
  readonly name: string
  /** Absolute, and without links on the way when it was lent. */
  readonly path: string
  /** Bots may change what is in it. */
  readonly write: boolean
  /** The person's whole home folder. */
  readonly home?: true | undefined
  /** The whole drive that Windows runs from. */
  readonly system?: true | undefined
  /** A disk of its own began here. Without that disk, an empty folder stands in its place. */
  readonly drive?: true | undefined
}

/** What of a grant decides over a job. Only what is exactly true is lent. */
export interface JobGrant {
  readonly enabled: boolean
  readonly folders: readonly SharedFolder[]
  /** Commands may run here. */
  readonly terminal: boolean
  /** Apps and screen. */
  readonly computer?: boolean
  /** For one of the person's own Clouds. */
  readonly cloud?: object | undefined
  /** For a server of the person's own. */
  readonly own?: boolean | undefined
}

export interface SharedResult {
  readonly content: readonly SharedContent[]
  /** Absent where all went well. */
  readonly isError?: true
}

type SharedContent =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image'; readonly data: string; readonly mimeType: string }

/**
 * Does one job. It never rejects: refusals, failures and a stop by `signal` are results too, and hold no path of this
 * computer. Within some seconds of a stop it has settled, whatever became of the disk or of the command.
 */
export type ExecuteSharedOperation = (
  grant: JobGrant,
  operation: SharedOperation,
  signal: AbortSignal,
  /** Ends what stays here from one job to the next: a server isn't lent to any more. */
  lent?: AbortSignal,
) => Promise<SharedResult>
