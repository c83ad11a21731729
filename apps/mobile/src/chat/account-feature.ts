/*
 * Names deletion of the chat history files as chat's account clean-up.
 */
import type { AccountFeature } from '@/auth/account-features'
import { clearChatHistoryFiles } from './history/history-files'

export const chatOfAccount: AccountFeature = { clear: [() => clearChatHistoryFiles()] }
