/*
 * Takes the shell wrapper off a command line so that the command inside can be shown. Login
 * shells, PowerShell and the Windows command prompt are tried in that order, and the first result
 * wins. Each attempt reads word by word, passing the `end` of one token on as the start of the
 * next. Null comes back whenever the inner command is not clearly the whole rest of the line.
 */
import { readPosixShellToken, readShellToken, skipSpace } from './shell-tokens.ts'

const ENV = /^(?:\/(?:usr\/)?bin\/)?env$/
const LOGIN_SHELL = /^(?:\/(?:usr\/(?:local\/)?)?bin\/)?(?:zsh|bash|sh)$/
const PLAIN_WORD = /^[A-Za-z0-9_./:@%+=,-]*$/
const ABSOLUTE_WINDOWS_PATH = /^(?:[A-Za-z]:[/\\]|[/\\]{2})/
const POWERSHELL = /(?:^|[/\\])(?:pwsh|powershell)\.exe$/i
const COMMAND_PROMPT = /(?:^|[/\\])cmd(?:\.exe)?$/i

/** The command inside `bash -lc '…'`, `powershell.exe -Command …` or `cmd /c …`; null when there is no such wrapper. */
export function normalizeDisplayCommand(command: unknown): string | null {
  if (typeof command !== 'string' || command.trim() === '') return null
  return fromLoginShell(command) ?? fromPowerShell(command) ?? fromCommandPrompt(command)
}

function fromLoginShell(command: string): string | null {
  let shell = readPosixShellToken(command, 0)
  if (shell && ENV.test(shell.text)) shell = readPosixShellToken(command, shell.end)
  if (!shell || !LOGIN_SHELL.test(shell.text)) return null
  // Just one option word is read, so `bash -l -c ls` gives null.
  const option = readPosixShellToken(command, shell.end)
  if (!option || (option.text !== '-lc' && option.text !== '-c')) return null
  const script = readPosixShellToken(command, option.end)
  if (!script?.text || skipSpace(command, script.end) < command.length) return null
  // In `bash -c a;b` the outer shell would end the command at ";", so an unquoted script may hold
  // only plain characters. Escaped characters between quoted parts are fine: `'it'\''s'` is read
  // as "it's".
  const isWhole = script.quoted ? !script.hasUnquotedLiteral : PLAIN_WORD.test(script.text)
  return isWhole ? script.text : null
}

function fromPowerShell(command: string): string | null {
  const shell = readShellToken(command, 0)
  // A bare `powershell.exe` is refused here, while fromCommandPrompt accepts a bare `cmd`.
  if (!shell || !POWERSHELL.test(shell.text) || !ABSOLUTE_WINDOWS_PATH.test(shell.text)) return null
  for (let token = readShellToken(command, shell.end); token; token = readShellToken(command, token.end))
    if (/^-(?:command|c)$/i.test(token.text)) return commandAfterSwitch(command, token.end)
  return null
}

function fromCommandPrompt(command: string): string | null {
  const shell = readShellToken(command, 0)
  if (!shell || !COMMAND_PROMPT.test(shell.text)) return null
  if (/[/\\]/.test(shell.text) && !ABSOLUTE_WINDOWS_PATH.test(shell.text)) return null
  const option = readShellToken(command, shell.end)
  return option && /^\/c$/i.test(option.text) ? commandAfterSwitch(command, option.end) : null
}

function commandAfterSwitch(command: string, switchEnd: number): string | null {
  const start = skipSpace(command, switchEnd)
  const first = command[start]
  // Without a quote everything up to the end belongs to the command: `cmd /c dir /b` gives "dir
  // /b". A quoted command has to be one closed word with nothing behind it.
  if (first !== '"' && first !== "'") return command.slice(start).trim() || null
  const token = readShellToken(command, start)
  if (!token || skipSpace(command, token.end) < command.length) return null
  return token.text || null
}
