import type { OpenRecord } from 'tamber-shared/records'

const join = (session: OpenRecord, fields: readonly string[]): string =>
  fields.map((field) => String(session[field] ?? '')).join('\0')

const ACCOUNT_FIELDS = ['model', 'providerId', 'agentKind', 'remoteHostId', 'agentDeviceId']

/** Figures read under one of these are never shown under another. */
export const sessionMenuUsageScope = (session: OpenRecord): string =>
  join(session, ['deviceLinkDeviceId', 'id', ...ACCOUNT_FIELDS, 'clearedAt', 'runtimeGeneration'])

/** What the task itself has cost outlives a change of model or account. */
export const taskScope = (session: OpenRecord): string => join(session, ['deviceLinkDeviceId', 'id', 'clearedAt'])
