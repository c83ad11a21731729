/*
 * Finds one intent for a chain such as `a && b; c`. The line is cut into steps, leading `cd` steps
 * are dropped, steps that only print are skipped, and the rest go one by one through
 * commandIntentFromSingleCommand. The intents found are then merged into a category that covers
 * them all. Any step without an intent makes the whole chain null, so a label never hides an
 * unknown step.
 */
import { type CommandIntent, type CommandIntentAction, commandIntent, isSameIntent } from './command-intent.ts'
import { analyzeCommandShape, beginsWithCd, isCleanCdSegment, MAX_COMMAND_SHAPE_LENGTH } from './command-shape.ts'
import { hasTopLevelBackgroundOperator, splitTopLevel } from './command-structure.ts'
import { commandName } from './command-words.ts'
import { commandIntentFromSingleCommand } from './single-command-intent.ts'

type Actions = ReadonlySet<CommandIntentAction>
const INSPECT_ACTIONS: Actions = new Set(['read', 'list', 'search', 'inspect', 'gitGrep', 'gitLsFiles'])
const REPOSITORY_INSPECT_ACTIONS: Actions = new Set([
  ...INSPECT_ACTIONS,
  ...(['gitStatus', 'gitDiff', 'gitLog', 'gitShow', 'inspectRepository'] as const),
])
const REPOSITORY_CHANGE_ACTIONS: Actions = new Set(['gitAdd', 'gitCommit', 'gitPull', 'gitPush', 'modifyRepository'])
const ENVIRONMENT_INSPECT_ACTIONS: Actions = new Set(['showVersion', 'inspectEnvironment', 'showCurrentDirectory'])
const VERIFY_ACTIONS: Actions = new Set(['test', 'lint', 'typecheck', 'checkSyntax', 'checkFormatting', 'verify'])
/**
 * Searched in order, so the narrow set must stand before the one that contains it. Otherwise `cat`
 * with `ls` would count as inspectRepository.
 */
const CATEGORIES: [CommandIntentAction, Actions][] = [
  ['inspect', INSPECT_ACTIONS],
  ['inspectRepository', REPOSITORY_INSPECT_ACTIONS],
  ['inspectEnvironment', ENVIRONMENT_INSPECT_ACTIONS],
  ['verify', VERIFY_ACTIONS],
]

/** A step that only prints. */
export function isCompositePresentationSegment(segment: string): boolean {
  const words = analyzeCommandShape(segment)
  const name = commandName(words?.[0])
  // With `-v`, printf stores its output in a variable instead of printing it.
  if (name === 'printf') return !words?.slice(1).some((word) => word.startsWith('-v'))
  return name === 'true' || name === 'echo'
}

/** What a chain of commands is for as a whole; nothing as soon as one step cannot be told. */
export function commandIntentFromCompositeCommand(command: unknown): CommandIntent | null {
  if (typeof command !== 'string') return null
  const text = command.trim()
  // Substitutions and here-documents are refused even inside quotes, because this test does not
  // look at quoting.
  if (text === '' || text.length > MAX_COMMAND_SHAPE_LENGTH || /`|\$\(|<</.test(text)) return null
  if (hasTopLevelBackgroundOperator(text)) return null
  const steps = splitTopLevel(text, ['&&', '||', ';', '\n'])
  if (!steps || steps.length < 2) return null
  // Stops with one step left, so a line made only of `cd` steps ends at the length check below.
  while (steps.length > 1 && beginsWithCd(steps[0])) if (!isCleanCdSegment(steps.shift() as string)) return null
  if (steps.length < 2) return null
  const intents: CommandIntent[] = []
  for (const step of steps) {
    if (isCompositePresentationSegment(step)) continue
    const intent = commandIntentFromSingleCommand(step)
    if (!intent) return null
    intents.push(intent)
  }
  return combined(intents)
}

function combined(all: CommandIntent[]): CommandIntent | null {
  // `pwd` says nothing next to other steps; if all steps are like it, the first one stands for
  // them.
  const telling = all.filter((intent) => intent.action !== 'showCurrentDirectory')
  const intents = telling.length > 0 ? telling : all.slice(0, 1)
  const [first] = intents
  if (!first || intents.length === 1) return first ?? null
  const allIn = (...sets: Actions[]) => intents.every(({ action }) => sets.some((set) => set.has(action)))
  // Changes may be mixed with inspection: gitStatus and gitAdd give modifyRepository. Together
  // with a test run the result is null, as no label covers both.
  if (intents.some(({ action }) => REPOSITORY_CHANGE_ACTIONS.has(action)))
    return allIn(REPOSITORY_CHANGE_ACTIONS, REPOSITORY_INSPECT_ACTIONS) ? commandIntent('modifyRepository') : null
  const category = CATEGORIES.find(([, actions]) => allIn(actions))
  if (!category) return null
  // Repeating the same intent keeps its target and path. Different searches become a plain
  // "search"; a read and a list become "inspect".
  if (intents.every((intent) => isSameIntent(intent, first))) return first
  return commandIntent(intents.every(({ action }) => action === 'search') ? 'search' : category[0])
}
