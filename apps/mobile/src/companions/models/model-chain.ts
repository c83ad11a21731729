import { asRecord, parseJson, readList, readName, readOneOf, readText } from '@/lib/read-record'
import type { FormValues } from '../profile/profile-data'
import { type CompanionModelRoute, HARNESSES, normalizeModelRoute, serializeModelRoutes } from './model-routes'

export const MAX_ROUTES = 5

/** The models that a form holds, in the order in which they are tried; none when one of them can't be read. */
export function readCompanionModelChain(value: unknown): CompanionModelRoute[] {
  const list = typeof value === 'string' ? parseJson(value) : null
  return readList(list, readRoute, MAX_ROUTES) ?? []
}

/**
 * A newer computer may hold a chain with what this phone doesn't know. It looks empty here, and whatever was changed
 * would take its place.
 */
export function isModelChainUnreadable(value: unknown): boolean {
  const text = readName(value)?.trim()
  return Boolean(text) && readCompanionModelChain(value).length === 0 && !isEmptyList(parseJson(text ?? ''))
}
const isEmptyList = (value: unknown): boolean => value === null || (Array.isArray(value) && value.length === 0)

function readRoute(value: unknown): CompanionModelRoute | null {
  const route = asRecord(value)
  const { providerId, fastMode } = route ?? {}
  const isKnown =
    readOneOf(route?.harness, HARNESSES) !== null &&
    readName(route?.model) !== null &&
    (providerId === null || typeof providerId === 'string') &&
    readText(route?.effort) !== null &&
    (typeof fastMode === 'boolean' || fastMode === 'ultrafast')
  return isKnown ? normalizeModelRoute(route) : null
}

export const withModelChain = (values: FormValues, routes: readonly CompanionModelRoute[]): FormValues => ({
  ...values,
  modelChain: serializeModelRoutes(routes),
})

/** Puts a model in the place of another one, or behind the last. */
export function withRouteAt(values: FormValues, at: number, route: CompanionModelRoute): FormValues {
  const routes = readCompanionModelChain(values.modelChain)
  return withModelChain(values, [...routes.slice(0, at), route, ...routes.slice(at + 1)].slice(0, MAX_ROUTES))
}
