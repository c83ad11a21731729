import type { ThemeMode } from '@/theme/palettes'

export interface ActionMenuItem {
  key: string
  label: string
  disabled?: boolean
  destructive?: boolean
}

export interface ActionMenuRequest {
  items: ActionMenuItem[]
  cancelLabel: string
  title?: string
  message?: string
  userInterfaceStyle?: ThemeMode
}

export type ActionMenuResult = { kind: 'cancel' } | { kind: 'action'; key: string }

export interface ActionSheetSpec {
  options: string[]
  cancelButtonIndex: number
  destructiveButtonIndex?: number
  enabledKeys: string[]
  title?: string
  message?: string
  userInterfaceStyle?: ThemeMode
}

/** Neither Android nor a browser has a menu of its own for this; callers ask first and open a sheet or a pull-down. */
export const usesSystemActionMenu = () => false

export async function showActionMenu(_request: ActionMenuRequest): Promise<ActionMenuResult> {
  return { kind: 'cancel' }
}

/** The request as a list of buttons; items that are disabled are left out, as such a list can't show them so. */
export function buildIosActionSheetSpec(request: ActionMenuRequest): ActionSheetSpec {
  const { cancelLabel, title, message, userInterfaceStyle } = request
  const enabled = request.items.filter((item) => item.disabled !== true)
  const destructive = enabled.findIndex((item) => item.destructive === true)
  return {
    options: [...enabled.map((item) => item.label), cancelLabel],
    cancelButtonIndex: enabled.length,
    ...(destructive >= 0 && { destructiveButtonIndex: destructive }),
    enabledKeys: enabled.map((item) => item.key),
    ...(title && { title }),
    ...(message && { message }),
    ...(userInterfaceStyle && { userInterfaceStyle }),
  }
}

export function resolveIosActionSheetResult(spec: ActionSheetSpec, buttonIndex: number): ActionMenuResult {
  const key = buttonIndex === spec.cancelButtonIndex ? undefined : spec.enabledKeys[buttonIndex]
  return key === undefined ? { kind: 'cancel' } : { kind: 'action', key }
}
