/*
 * Checks the scopes of shared tasks and provider shares, which differ in the name of their id
 * member and in the function that reads it. Both parsers hand these two to parseScope, which reads
 * the target and, where there is one, the source through parseRole. A throw on the way becomes
 * null there.
 */
import type { ProviderShareScope, ScopeRole, SharedTaskScope } from './envelope.ts'
import { providerShareIdentifier, sharedTaskIdentifier } from './identifiers.ts'
import { hasOnly, isRecord } from './is-record.ts'

/** Exactly the members named, or null: an unknown member may mean a rule that this side would break. */
export function parseSharedTaskScope(scope: unknown, sourceRequired: boolean): SharedTaskScope | null {
  return parseScope(scope, 'sharedTaskId', sharedTaskIdentifier, sourceRequired) as SharedTaskScope | null
}

export function parseProviderShareScope(scope: unknown, sourceRequired: boolean): ProviderShareScope | null {
  return parseScope(scope, 'shareId', providerShareIdentifier, sourceRequired) as ProviderShareScope | null
}

type Identifier = (value: unknown) => string

function parseScope(scope: unknown, idName: string, identifier: Identifier, sourceRequired: boolean): object | null {
  if (!isRecord(scope)) return null
  // A source that is present but undefined counts as missing: it fails where one is required and
  // is otherwise left out of the result.
  const hasSource = scope.source !== undefined
  if (!hasOnly(scope, [idName, 'target', 'source']) || (sourceRequired && !hasSource)) return null
  try {
    const parsed = { [idName]: identifier(scope[idName]), target: parseRole(scope.target, identifier) }
    return hasSource ? { ...parsed, source: parseRole(scope.source, identifier) } : parsed
  } catch {
    return null
  }
}

function parseRole(role: unknown, identifier: Identifier): ScopeRole {
  // A host that also carries a memberId is refused, not trimmed.
  if (isRecord(role) && role.role === 'host' && hasOnly(role, ['role'])) return { role: 'host' }
  if (isRecord(role) && role.role === 'guest' && hasOnly(role, ['role', 'memberId'])) {
    return { role: 'guest', memberId: identifier(role.memberId) }
  }
  throw new Error('Invalid scope role')
}
