/** Which session, and on which computer. */
export interface SessionPlace {
  deviceId: string
  deviceName: string
  sessionId: string
}

export const sessionTopics = (sessionId: string): string[] => ['sessions', `session:${sessionId}`]
export const sessionTopicOwner = (sessionId: string): string => `session:${sessionId}`
