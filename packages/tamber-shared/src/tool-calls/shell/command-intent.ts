/** What a shell command can be for. Each has a verb in every language. */
const COMMAND_INTENT_ACTIONS = [
  'read',
  'list',
  'search',
  'fetch',
  'inspect',
  'showCurrentDirectory',
  'showVersion',
  'inspectEnvironment',
  'runScript',
  'runPythonScript',
  'runNodeScript',
  'test',
  'lint',
  'typecheck',
  'checkSyntax',
  'checkFormatting',
  'verify',
  'gitStatus',
  'gitDiff',
  'gitLog',
  'gitShow',
  'gitGrep',
  'gitLsFiles',
  'inspectRepository',
  'gitAdd',
  'gitCommit',
  'gitPull',
  'gitPush',
  'modifyRepository',
] as const
export type CommandIntentAction = (typeof COMMAND_INTENT_ACTIONS)[number]

export interface CommandIntent {
  action: CommandIntentAction
  /** A file name, a pattern, a folder or a display name. */
  target?: string
  path?: string
}

/** Without the members that have no value. */
export function commandIntent(action: CommandIntentAction, target?: string, path?: string): CommandIntent {
  return { action, ...(target && { target }), ...(path && { path }) }
}

export function isSameIntent(a: CommandIntent | undefined, b: CommandIntent | undefined): boolean {
  return a?.action === b?.action && a?.target === b?.target && a?.path === b?.path
}
