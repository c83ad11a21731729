import { listDisclosureMotion } from '@/theme/tokens'

/** How long a list stays ready to move after it was last asked to. */
export const DISCLOSURE_WINDOW_TAIL_MS = listDisclosureMotion.duration + 300

/**
 * Lets a list prepare its animated layers before a change that needs them. A change waits until the list has shown the
 * level it asks for; changes never overtake each other.
 */
export interface DisclosureController {
  pending: (() => void)[]
  registered: number
  requested: number
  setLevel: ((level: number) => void) | null
  timer: ReturnType<typeof setTimeout> | null
}

export function createDisclosureController(): DisclosureController {
  return { pending: [], registered: 0, requested: 0, setLevel: null, timer: null }
}

function stopTimer(controller: DisclosureController): void {
  if (controller.timer) clearTimeout(controller.timer)
  controller.timer = null
}

function restartTimer(controller: DisclosureController): void {
  stopTimer(controller)
  controller.timer = setTimeout(() => {
    controller.timer = null
    controller.registered = 0
    controller.requested = 0
    controller.setLevel?.(0)
  }, DISCLOSURE_WINDOW_TAIL_MS)
}

function runPending(controller: DisclosureController): void {
  for (const change of controller.pending.splice(0)) change()
}

export function openDisclosureWindow(controller: DisclosureController, level: number, enabled: boolean): boolean {
  if (!enabled || !controller.setLevel) return false
  restartTimer(controller)
  if (level > controller.requested) {
    controller.requested = level
    controller.setLevel(level)
  }
  return true
}

export function runDisclosure(
  controller: DisclosureController,
  change: () => void,
  level: number,
  enabled: boolean,
): void {
  const opened = openDisclosureWindow(controller, level, enabled)
  if (!opened || (controller.registered >= level && controller.pending.length === 0)) change()
  else controller.pending.push(change)
}

/** The list reports the level that it now shows. */
export function commitRegisteredLevel(controller: DisclosureController, level: number): void {
  controller.registered = level
  if (controller.pending.length === 0) return
  if (level > 0) restartTimer(controller)
  runPending(controller)
}

export function detachDisclosureScope(controller: DisclosureController): void {
  controller.setLevel = null
  controller.registered = 0
  controller.requested = 0
  stopTimer(controller)
  runPending(controller)
}
