import { basenameRemotePath } from '../../remote-path.ts'
import { type CommandIntent, commandIntent } from './command-intent.ts'
import { commandName, operandsOf } from './command-words.ts'

const NODE_VALUE_OPTIONS = new Set([
  ...['-r', '--require', '--import', '--loader', '--experimental-loader', '-C', '--conditions', '--input-type'],
  ...['--test-name-pattern', '--test-reporter', '--test-reporter-destination', '--title'],
])
const RUNNER_VALUE_OPTIONS = new Set([
  ...['-p', '--package', '--prefix', '-w', '--workspace', '-C', '--dir', '-F', '--filter', '--cwd'],
])
const PACKAGE_MANAGERS = new Set(['npm', 'pnpm', 'yarn', 'bun'])
const RUNNERS = new Set(['npx', 'bunx', 'pnpx'])
const isUpdate = (word: string) => word === '-u' || word.startsWith('--update')
const isFix = (word: string) => /^--(?:fix|write)(?:$|[=-])/.test(word)
const isVersionOnly = (args: readonly string[]) => args.length === 1 && /^(?:-v|-V|--version)$/.test(args[0] as string)

export function scriptIntent(script: string | undefined, action: 'runScript' | 'checkSyntax' = 'runScript') {
  return script && script !== '-' ? commandIntent(action, basenameRemotePath(script) || script) : null
}

/** Python runs code, a module or a script; other commands give undefined. */
export function pythonIntent(name: string, args: readonly string[]): CommandIntent | null | undefined {
  if (!/^python(?:\d+(?:\.\d+)?)?$/.test(name)) return undefined
  if (isVersionOnly(args)) return commandIntent('showVersion', 'Python')
  if (args.includes('-c') || args.includes('-m')) return commandIntent('runPythonScript')
  return scriptIntent(operandsOf(args, new Set(['-W', '-X']))[0])
}

export function nodeIntent(args: readonly string[]): CommandIntent | null {
  if (isVersionOnly(args)) return commandIntent('showVersion', 'Node.js')
  if (args.some((word) => /^(?:-[ep]|--eval|--print)$/.test(word))) return commandIntent('runNodeScript')
  const checks = args.includes('-c') || args.includes('--check')
  return scriptIntent(operandsOf(args, NODE_VALUE_OPTIONS)[0], checks ? 'checkSyntax' : 'runScript')
}

/** What a project's own tool does, as long as it changes no files. */
export function toolBinaryIntent(binary: string | undefined, args: readonly string[] = []): CommandIntent | null {
  switch (commandName(binary)) {
    case 'vitest':
    case 'jest':
    case 'pytest':
      return args.some(isUpdate) ? null : commandIntent('test')
    case 'eslint':
      return args.some((word) => word === '--fix' || word.startsWith('--fix=')) ? null : commandIntent('lint')
    case 'tsc': {
      const at = args.indexOf('--noEmit')
      return at < 0 || args[at + 1]?.toLowerCase() === 'false' ? null : commandIntent('typecheck')
    }
    case 'prettier':
      return args.some((word) => word === '--check' || word === '-c') &&
        !args.some((word) => word === '--write' || word === '-w')
        ? commandIntent('checkFormatting')
        : null
    case 'node':
      return nodeIntent(args)
    default:
      return null
  }
}

function packageScriptIntent(script: string, args: readonly string[]): CommandIntent | null {
  if (args.some((word) => isUpdate(word) || isFix(word))) return null
  if (/^(?:test|tests)(?::(?!.*(?:update|fix)).*)?$/.test(script)) return commandIntent('test')
  if (/^lint(?::(?!.*fix).*)?$/.test(script)) return commandIntent('lint')
  if (/^(?:type-?check|check-types|tsc)$/.test(script)) return commandIntent('typecheck')
  if (/^(?:(?:format|fmt|prettier):check|check:(?:format|fmt))$/.test(script)) return commandIntent('checkFormatting')
  if (/^(?:check|verify|validate)$/.test(script)) return commandIntent('verify')
  return commandIntent('runScript', script)
}

/** `npx vitest run`, `npm test`, `pnpm --filter app lint`, `yarn tsc --noEmit`. */
export function packageRunnerIntent(name: string, args: readonly string[]): CommandIntent | null | undefined {
  const isManager = PACKAGE_MANAGERS.has(name)
  if (!isManager && !RUNNERS.has(name)) return undefined
  const command = operandsOf(args, RUNNER_VALUE_OPTIONS)[0]
  if (command === undefined || args.slice(0, args.indexOf(command)).some((word) => /^(?:-c|--call)$/.test(word)))
    return null
  const rest = args.slice(args.indexOf(command) + 1)
  if (!isManager) return toolBinaryIntent(command, rest)
  if (command === 'test' || command === 't') return packageScriptIntent('test', rest)
  if (command === 'run' || command === 'run-script') {
    const script = operandsOf(rest, RUNNER_VALUE_OPTIONS)[0]
    return script === undefined ? null : packageScriptIntent(script, rest)
  }
  if (command === 'exec' || command === 'x') {
    const binary = operandsOf(rest, RUNNER_VALUE_OPTIONS)[0]
    return binary === undefined ? null : toolBinaryIntent(binary, rest.slice(rest.indexOf(binary) + 1))
  }
  if (name !== 'npm' && /^(?:lint|type-?check|check)$/.test(command)) return packageScriptIntent(command, rest)
  return name === 'npm' ? null : toolBinaryIntent(command, rest)
}

const TOOLCHAIN_CHECKS: Record<string, Record<string, CommandIntent['action']>> = {
  cargo: { test: 'test', check: 'typecheck', clippy: 'lint' },
  go: { test: 'test', vet: 'lint' },
  ruff: { check: 'lint' },
  biome: { check: 'lint', lint: 'lint', ci: 'lint' },
  make: { test: 'test', lint: 'lint', check: 'verify' },
}

/** Checks of other toolchains, by their first operand. */
export function toolchainIntent(name: string, args: readonly string[]): CommandIntent | null {
  if (name === 'mypy' || name === 'pyright') return commandIntent('typecheck')
  const checks = Object.hasOwn(TOOLCHAIN_CHECKS, name) ? TOOLCHAIN_CHECKS[name] : undefined
  const [command, ...others] = operandsOf(args)
  if (!checks || command === undefined || args.some((word) => isUpdate(word) || isFix(word))) return null
  if (name === 'make' && others.length > 0) return null
  const action = Object.hasOwn(checks, command) ? checks[command] : undefined
  return action ? commandIntent(action) : null
}
