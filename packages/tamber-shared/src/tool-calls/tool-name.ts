/**
 * Sorts a tool name by its prefix into MCP, dynamic, collab or plain. Prefixed names are split at
 * the first separator, and one with an empty or missing part stays plain under its full name, so
 * parsing never fails.
 */
export type ParsedToolName =
  | { kind: 'mcp'; server: string; tool: string }
  | { kind: 'dynamic'; namespace?: string; tool: string }
  | { kind: 'collab'; tool: string }
  | { kind: 'plain'; name: string }

/** A name made of a first part and the rest, both with something in them. */
function splitName(text: string, separator: string): [first: string, rest: string] | null {
  // A missing separator gives -1 and an empty first part gives 0; "at > 0" rejects both.
  const at = text.indexOf(separator)
  const rest = text.slice(at + separator.length)
  return at > 0 && rest !== '' ? [text.slice(0, at), rest] : null
}

export function parseToolName(name: string): ParsedToolName {
  const plain: ParsedToolName = { kind: 'plain', name }
  if (name.startsWith('mcp__') || name.startsWith('mcp:')) {
    // Later separators stay in the tool: "mcp__a__b__c" is server "a" and tool "b__c".
    const parts = name.startsWith('mcp__') ? splitName(name.slice(5), '__') : splitName(name.slice(4), ':')
    return parts ? { kind: 'mcp', server: parts[0], tool: parts[1] } : plain
  }
  if (name.startsWith('dynamic:')) {
    const rest = name.slice('dynamic:'.length)
    const parts = splitName(rest, ':')
    if (parts) return { kind: 'dynamic', namespace: parts[0], tool: parts[1] }
    // "dynamic:x" has no namespace; "dynamic::x" and "dynamic:a:" stay plain.
    return rest !== '' && !rest.includes(':') ? { kind: 'dynamic', tool: rest } : plain
  }
  if (name.startsWith('collab:') && name !== 'collab:') return { kind: 'collab', tool: name.slice('collab:'.length) }
  return plain
}
