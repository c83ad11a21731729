const text = (value: unknown) => (typeof value === 'string' ? value : '')

/** Names one conversation on one computer, in the stack and wherever its screen leaves something. */
export function recentTaskKey(params: { deviceId?: unknown; sessionId?: unknown } | undefined): string {
  return JSON.stringify([text(params?.deviceId), text(params?.sessionId)])
}
