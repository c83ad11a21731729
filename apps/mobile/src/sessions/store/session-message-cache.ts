import type { RemoteMessage } from './message-identity'

/** Allows one writer to store a session's messages, until the account changes or a newer write begins. */
export interface SessionMessageCacheWriteAuthority {
  readonly deviceId: string
  readonly sessionId: string
}

// There is no copy of messages on disk yet: nobody is allowed to write one, and none is found.

export const captureSessionMessageCacheWriteAuthority = (
  _deviceId: string,
  _sessionId: string,
): SessionMessageCacheWriteAuthority | null => null
export const isSessionMessageCacheWriteAuthorityCurrent = (
  authority: SessionMessageCacheWriteAuthority | null,
): boolean => authority !== null
export const getCachedSessionMessages = async (_deviceId: string, _sessionId: string): Promise<RemoteMessage[]> => []
export const cacheSessionMessagesIfCurrent = async (
  _authority: SessionMessageCacheWriteAuthority | null,
  _rows: readonly RemoteMessage[],
): Promise<boolean> => false
export const replaceCachedSessionMessages = async (
  _deviceId: string,
  _sessionId: string,
  _rows: readonly RemoteMessage[],
): Promise<boolean> => false
