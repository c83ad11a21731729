/*
 * Turns loosely typed method records and an organisation's SSO connections into the LoginMethod
 * shapes that the login flow works with.
 */
import type { LoginMethod } from 'tamber-shared/auth'
import { asRecord, readName, readText } from '@/lib/read-record'
import type { SsoOrgDiscovery } from '../../service/auth-schemas'

/** The methods that this version can offer. One of a known type that lacks its fields fails the whole list. */
export const recognizeLoginMethods = (methods: readonly unknown[]): LoginMethod[] =>
  methods.flatMap((method) => recognize(asRecord(method) ?? {}) ?? [])

function recognize(method: Record<string, unknown>): LoginMethod | null {
  // Throwing here leaves the whole flatMap, so no shortened list comes out; past this call the
  // type no longer admits null.
  const need = <Value>(value: Value | null): Value => {
    if (value === null) throw new TypeError('malformed login method')
    return value
  }
  switch (method.type) {
    case 'email_code':
    case 'phone_code':
    case 'password':
      return { type: method.type }
    case 'social':
      return { type: 'social', provider: need(readName(method.provider)) }
    case 'sso':
      return { type: 'sso', connectionId: need(readName(method.connectionId)), label: need(readText(method.label)) }
    default:
      // Null becomes an empty list in flatMap and so vanishes: of the types 'password' and 'fax',
      // only 'password' is left.
      return null
  }
}

export function ssoOrgDiscoveryToMethods(discovery: SsoOrgDiscovery): LoginMethod[] {
  return discovery.connections.map(({ id, displayName }) => ({ type: 'sso', connectionId: id, label: displayName }))
}
