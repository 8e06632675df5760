/** What arrived at a Cloud in all, or by one send. */
export interface SendCounts {
  readonly bots: number
  readonly updatedBots: number
  readonly skills: number
  readonly logins: number
  readonly settings: number
  readonly onePassword: boolean
  readonly chats: { readonly conversations: number; readonly messages: number }
}
