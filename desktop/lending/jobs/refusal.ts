/** A sentence for the bot that asked. It names nothing of this computer but what the bot said itself. */
export class Refusal extends Error {}

/** What another program answered. Its words may quote a key, so no log has them. */
export class ForeignWords extends Error {}

export const PROTECTED = 'Desktop credentials and sharing settings cannot be accessed through a shared folder'
export const STOPPED = 'Computer access was revoked or the requesting turn ended. Inspect the result before retrying.'
