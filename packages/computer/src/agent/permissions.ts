export type ToolRisk = 'write' | 'command'

/** Which tools each permission mode lets the agent use by itself. Reading is always free. */
const FREE: Record<string, readonly ToolRisk[]> = {
  acceptEdits: ['write'],
  auto: ['write', 'command'],
  bypassPermissions: ['write', 'command'],
}

export function mayWithoutAsking(risk: ToolRisk, permissionMode: unknown): boolean {
  return typeof permissionMode === 'string' && Object.hasOwn(FREE, permissionMode)
    ? (FREE[permissionMode]?.includes(risk) ?? false)
    : false
}
