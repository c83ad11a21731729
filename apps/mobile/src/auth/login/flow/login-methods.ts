import type { LoginMethod } from 'tamber-shared/auth'
import { z } from 'zod'
import type { SsoOrgDiscovery } from '../../service/auth-schemas'

const name = z.string().min(1)
const knownMethods: Record<string, z.ZodType<LoginMethod>> = {
  email_code: z.object({ type: z.literal('email_code') }),
  phone_code: z.object({ type: z.literal('phone_code') }),
  password: z.object({ type: z.literal('password') }),
  social: z.object({ type: z.literal('social'), provider: name }),
  sso: z.object({ type: z.literal('sso'), connectionId: name, label: z.string() }),
}

/** The methods that this version can offer. One of a known type that lacks its fields fails the whole list. */
export function recognizeLoginMethods(methods: readonly unknown[]): LoginMethod[] {
  return methods.flatMap((method) => {
    const type = (method as { type?: unknown } | null)?.type
    const schema = typeof type === 'string' && Object.hasOwn(knownMethods, type) ? knownMethods[type] : undefined
    return schema ? [schema.parse(method)] : []
  })
}

export const loginMethodsSchema: z.ZodType<LoginMethod[]> = z.array(z.unknown()).transform((methods, context) => {
  try {
    return recognizeLoginMethods(methods)
  } catch {
    context.addIssue({ code: 'custom', message: 'malformed login method' })
    return z.NEVER
  }
})

export function ssoOrgDiscoveryToMethods(discovery: SsoOrgDiscovery): LoginMethod[] {
  return discovery.connections.map(({ id, displayName }) => ({ type: 'sso', connectionId: id, label: displayName }))
}
