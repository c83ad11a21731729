/** For a stretch of text that opens a menu when it is held. */
export const textLongPress = (open: (() => void) | undefined): { onLongPress?: () => void } => ({ onLongPress: open })
