/** A message of the user is folded beyond this many lines, to this many. */
export const LONG_USER_MESSAGE_VISUAL_LINE_THRESHOLD = 12
export const LONG_USER_MESSAGE_COLLAPSED_LINES = 8
/** What an automation sends is the same each time. */
export const AUTOMATION_USER_MESSAGE_VISUAL_LINE_THRESHOLD = 4
export const AUTOMATION_USER_MESSAGE_COLLAPSED_LINES = 2
