import type { AlertRequest } from './alerts-types'

/** What would stand on the screen, for tests to answer. */
export const shownAlerts: AlertRequest[] = []

export function showAlert(request: AlertRequest): void {
  shownAlerts.push(request)
}
