/*
 * Holds the small readers from which the larger records are built. Each takes an unknown value and
 * a path, and either returns the value with its type or throws PluginProtocolError with that path
 * in the message. They all rest on check, whose assertion also narrows the type for the lines
 * after it.
 */
import { isRecord, type PlainRecord } from '../is-record.ts'
import { matches } from '../read-record.ts'

/** A record of the plugin store that does not fit; the message names the field. */
export class PluginProtocolError extends Error {
  override name = 'PluginProtocolError'
}

/** Ends the reading with this message unless the rule holds. */
export function check(holds: unknown, message: string): asserts holds {
  if (!holds) throw new PluginProtocolError(message)
}

export function object(value: unknown, path: string): PlainRecord {
  check(isRecord(value), `${path} 必须是对象`)
  return value
}
export function string(value: unknown, path: string, maxLength = 256): string {
  check(typeof value === 'string', `${path} 必须是字符串`)
  check(value.length <= maxLength, `${path} 不得超过 ${maxLength} 个字符`)
  return value
}
export function sha256(value: unknown, path: string): string {
  check(matches(/^[0-9a-f]{64}$/, value), `${path} 必须是 SHA-256`)
  return value
}
export function isoDate(value: unknown, path: string): string {
  // The pattern fixes the form and Date.parse the ranges: '2026-13-01T00:00:00Z' matches but
  // parses to NaN.
  const isDate = matches(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/, value)
  check(isDate && Number.isFinite(Date.parse(value)), `${path} 必须是 ISO 8601 时间`)
  return value
}
export function httpsUrl(value: unknown, path: string): string {
  const text = string(value, path, 8192)
  const url = URL.parse(text)
  // Text that is no URL gives null, passes here and fails on the protocol below.
  check(!url?.username && !url?.password, `${path} 不允许 URL 用户信息`)
  check(url?.protocol === 'https:', `${path} 必须是 HTTPS URL`)
  return text
}
/** Null after the last page. */
export const nextCursor = (value: unknown, path: string): string | null =>
  value === undefined || value === null ? null : string(value, path, 1024)

/**
 * Only null is let through; undefined reaches the reader, so a missing field can still be refused.
 */
export const orNull = <T>(value: unknown, read: (value: unknown) => T): T | null =>
  value === null ? null : read(value)
export const isSize = (value: unknown, max = Number.MAX_SAFE_INTEGER): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 1 && (value as number) <= max
