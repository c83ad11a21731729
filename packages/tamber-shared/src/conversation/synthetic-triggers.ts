/** Begins input that the app wrote on the user's behalf: no person typed it. */
export const UI_ACTION_TRIGGER_PREFIX = '[UI_ACTION_TRIGGER]'

export const isSyntheticTriggerText = (text: string): boolean => text.startsWith(UI_ACTION_TRIGGER_PREFIX)
