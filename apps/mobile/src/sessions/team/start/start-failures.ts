/*
 * Holds at most one failed team start per key in module memory, so it can be told even if no
 * screen was listening when it happened. Taking a failure removes it, so one reader gets it.
 */
import { Listeners } from '@/lib/listeners'
import type { BrumeWorkerForm } from '../actions/worker-fields'

/** A task whose team did not come about, told where the task is shown. */
export interface TeamStartFailure {
  form: BrumeWorkerForm
  text: string
}

const failures = new Map<string, TeamStartFailure>()
const listeners = new Listeners<[string]>()

/**
 * A missing part still keeps its place between the separators, so the same value in another
 * position gives another key.
 */
export const brumeCollabDraftTargetKey = (...parts: (string | undefined)[]): string =>
  parts.map((part) => part ?? '').join('\0')

export function rememberBrumeStartFailure(key: string, failure: TeamStartFailure): void {
  // Stored before the emit, because a listener takes the failure from the map when it hears its
  // key.
  failures.set(key, failure)
  listeners.emit(key)
}
export const subscribeBrumeStartFailure = (listener: (key: string) => void): (() => void) => listeners.add(listener)

export function takeBrumeStartFailure(key: string): TeamStartFailure | null {
  const failure = failures.get(key) ?? null
  failures.delete(key)
  return failure
}
