import { type ClassicalReplyStyle, DEFAULT_CLASSICAL_REPLY_STYLE, isClassicalReplyStyle } from 'tamber-shared/composer'
import { keyValueStore } from '@/platform/storage/key-value-store'

const KEY = 'zqt-tamber.mobile.classical-reply-style.v1'
let current: ClassicalReplyStyle = DEFAULT_CLASSICAL_REPLY_STYLE
let isChosen = false

/** The style that a message carries when it is written under a classical locale. */
export function currentClassicalStyle(): ClassicalReplyStyle {
  return current
}

export async function readClassicalStyle(): Promise<ClassicalReplyStyle> {
  const stored = await keyValueStore.getItem(KEY).catch(() => null)
  // What the user chose while the disk was read is newer.
  if (!isChosen) current = isClassicalReplyStyle(stored) ? stored : DEFAULT_CLASSICAL_REPLY_STYLE
  return current
}

/** In force at once, so that a message built right after the choice carries it. */
export async function saveClassicalStyle(style: ClassicalReplyStyle): Promise<void> {
  current = style
  isChosen = true
  await keyValueStore.setItem(KEY, style).catch(() => undefined)
}
