/*
 * Recognises the computer's commands that the phone carries out and prepares what each of them
 * needs. Parsing splits a message into name and arguments; for a side chat the command is cut out
 * of the document itself, and for learning the arguments become a request and the outcome becomes
 * card data. The merge helpers put an entry with the caller's description into the command list,
 * where a builtin or skill of the same name still wins.
 */
import {
  type ComposerDocument,
  composerDocumentProjectedText,
  normalizeComposerDocument,
} from '../document/composer-document'
import { mergeSlashCommands, type SlashCommandEntry } from './slash-commands'

type DesktopCommandName = 'learn' | 'goal' | 'side'
/**
 * `satisfies` lets the compiler reject a misspelt name, while the wider type lets `includes` take
 * any string.
 */
const SUPPORTED: readonly string[] = ['learn', 'goal', 'side'] satisfies DesktopCommandName[]

/** Of the computer's own commands, those that the phone can carry out. */
export const filterMobileDesktopCommands = (commands: readonly SlashCommandEntry[]): SlashCommandEntry[] =>
  commands.filter(({ kind, name }) => kind === 'desktop' && SUPPORTED.includes(name))

/**
 * The computer's own entry of this name is removed first, so the given description is the one
 * shown. `mergeSlashCommands` keeps the first of equal names, which is why builtins and skills are
 * passed before it.
 */
function withOwnEntry(commands: readonly SlashCommandEntry[], name: DesktopCommandName, description: string) {
  const of = (kind: string) => commands.filter((command) => command.kind === kind)
  const others = of('desktop').filter((command) => command.name !== name)
  return mergeSlashCommands(of('agent-builtin'), of('agent-skill'), [{ kind: 'desktop', name, description }, ...others])
}
export const mergeMobileSideChatCommand = (commands: readonly SlashCommandEntry[], description: string) =>
  withOwnEntry(commands, 'side', description)
export const mergeMobileGoalCommand = (commands: readonly SlashCommandEntry[], description: string) =>
  withOwnEntry(commands, 'goal', description)

/** The command of the computer that a message begins with. A skill of the same name goes before it. */
export function parseMobileDesktopCommand(
  text: string,
  commands: readonly SlashCommandEntry[] = [],
): { name: DesktopCommandName; args: string } | null {
  // Upper case passes the pattern but not the lookup below: "/Goal x" gives "Goal" and so null.
  // Without a match the name is empty and is refused too.
  const [, name = '', args = ''] = /^\/([a-z][A-Za-z0-9_-]*)(?:\s+([\s\S]*))?$/.exec(text.trim()) ?? []
  if (!SUPPORTED.includes(name)) return null
  // The skill's name is compared in lower case, so a skill "Learn" takes "/learn" away. With no
  // list given, no skill can.
  const isSkill = commands.some((command) => command.kind === 'agent-skill' && command.name.toLowerCase() === name)
  return isSkill ? null : { name: name as DesktopCommandName, args: args.trim() }
}

/** What is left for the side chat once its command is taken away. */
export function buildMobileSideChatDraft(document: ComposerDocument): ComposerDocument {
  // The blank or end behind the word keeps "/sidebar" whole. In "  /side  hello" 2 + 5 + 2 = 9
  // characters are taken, which leaves "hello".
  let left = /^\s*\/side(?:\s+|$)/.exec(composerDocumentProjectedText(document))?.[0].length ?? 0
  if (left === 0) return document
  const nodes = document.nodes.flatMap((node) => {
    if (left === 0 || (node.type !== 'text' && node.type !== 'pasted-text')) return node
    const taken = Math.min(left, node.text.length)
    left -= taken
    return taken < node.text.length ? { ...node, text: node.text.slice(taken) } : []
  })
  return normalizeComposerDocument({ version: 1, nodes })
}

export interface LearnStartRequest {
  input: string
  sourceKind: 'hub' | 'freetext' | 'session'
  hubSlug?: string
  hubCatalogScope?: string
  originSessionId: string
}

export function buildLearnStartRequest(args: string, originSessionId: string): LearnStartRequest {
  const input = args.trim()
  // "hub:team:my-skill fix tests" gives the scope "team", the slug "my-skill" and the input "fix
  // tests"; without a scope it is "market". A slug starts with a small letter or digit, so
  // "hub:Docs" is free text.
  const hub = /^hub:(?:(market|team):)?([a-z0-9][a-z0-9-]*)([\s\S]*)$/.exec(input)
  if (!hub) return { input, sourceKind: input ? 'freetext' : 'session', originSessionId }
  const [, hubCatalogScope = 'market', hubSlug, rest = ''] = hub
  return { input: rest.trim(), sourceKind: 'hub', hubSlug, hubCatalogScope, originSessionId }
}

/** What the card in the conversation says of a learning run. */
export function buildLearnCardData(outcome: { runId: string } | { errorMessage: string }) {
  if ('runId' in outcome) return { runId: outcome.runId }
  // The marker counts only at the start of the message, and `detail` still carries it.
  const isBusy = /^\[LEARN_BUSY\]/.test(outcome.errorMessage.trim())
  return { error: isBusy ? 'learn-busy' : 'learn-failed', detail: outcome.errorMessage }
}
