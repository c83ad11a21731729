/*
 * Reads, merges and filters the slash commands that a palette offers, and recognises those the
 * phone answers itself. Unknown data becomes entries first; merging then keeps one entry for each
 * name, so the order in which lists are joined decides who wins; filtering ranks what is left for
 * the query.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { readName } from '@/lib/read-record'

export interface SlashCommandEntry {
  kind: 'agent-builtin' | 'agent-skill' | 'desktop'
  name: string
  description?: string
  source?: string
}

/**
 * The type is gone at run time, so this list is what incoming kinds are checked against; a kind
 * added to the type must be added here too.
 */
const KINDS = ['agent-builtin', 'agent-skill', 'desktop']
const local = (name: string, description: string): SlashCommandEntry => ({ kind: 'agent-builtin', name, description })

/** What the phone answers itself. */
export const MOBILE_LOCAL_SYSTEM_COMMANDS: readonly SlashCommandEntry[] = [
  local('help', '显示手机端和远程 agent 命令'),
  local('context', '查看当前任务上下文用量'),
  local('cost', '查看当前任务消耗'),
  local('pwd', '显示当前远程工作目录'),
  local('status', '显示当前任务状态'),
]

/**
 * Anything but an array gives an empty list, and an entry without a readable name or a known kind
 * is skipped without losing the others. Further fields are carried over unchecked.
 */
export function readSlashCommands(value: unknown): SlashCommandEntry[] {
  if (!Array.isArray(value)) return []
  return value.flatMap((entry: OpenRecord | null) => {
    const name = readName(entry?.name)
    const kind = readName(entry?.kind)
    if (!name || !kind || !KINDS.includes(kind)) return []
    return { ...entry, name, kind } as SlashCommandEntry
  })
}

/** The command that a message consists of, when the phone answers it. */
export function parseMobileLocalSystemCommand(text: string): string | null {
  // The command must be the whole message: "/status now" fails the pattern. "/Status" passes it
  // but equals none of the names.
  const name = /^\/([a-z][A-Za-z0-9_-]*)$/.exec(text.trim())?.[1]
  return MOBILE_LOCAL_SYSTEM_COMMANDS.find((command) => command.name === name)?.name ?? null
}

const withoutRepeats = (commands: readonly SlashCommandEntry[]): SlashCommandEntry[] => {
  const seen = new Set<string>()
  return commands.filter(({ name }) => {
    const key = name.toLowerCase()
    // `add` returns the set, which is truthy, so one expression both records a new name and keeps
    // its entry.
    return !seen.has(key) && seen.add(key)
  })
}

/** A name that several offer means the first of them. */
export const mergeSlashCommands = (
  builtins: readonly SlashCommandEntry[],
  skills: readonly SlashCommandEntry[],
  desktop: readonly SlashCommandEntry[] = [],
): SlashCommandEntry[] => withoutRepeats([...builtins, ...skills, ...desktop])

export const mergeMobileLocalSlashCommands = (commands: readonly SlashCommandEntry[]): SlashCommandEntry[] =>
  withoutRepeats([...MOBILE_LOCAL_SYSTEM_COMMANDS, ...commands])

/** The best matches: names that begin with the query, then those that hold it. */
export function filterSlashCommands(
  commands: readonly SlashCommandEntry[],
  query: string,
  limit: number,
): SlashCommandEntry[] {
  const wanted = query.trim().toLowerCase()
  // For "status" the name "status" ranks 0, "pre-status" 1, a description that holds the word 2,
  // and 3 is dropped. An empty query is found at 0 in any name, so all entries rank alike.
  const rank = ({ name, description = '' }: SlashCommandEntry) => {
    const at = name.toLowerCase().indexOf(wanted)
    if (at === 0) return 0
    if (at > 0) return 1
    return description.toLowerCase().includes(wanted) ? 2 : 3
  }
  // The sort is stable, so equal ranks keep their merged order, and the limit is applied after it
  // so that it cuts the weakest matches.
  return commands
    .map((command) => ({ command, rank: rank(command) }))
    .filter((match) => match.rank < 3)
    .sort((a, b) => a.rank - b.rank)
    .slice(0, limit)
    .map(({ command }) => command)
}
