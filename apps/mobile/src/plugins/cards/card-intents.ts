import type { ComponentType } from 'react'
import { asRecord, readName, readText, type UnknownRecord } from '@/lib/read-record'

/** What a plugin wants the phone itself to show after a press on its card. */
export interface CardIntent extends UnknownRecord {
  id: string
  kind: string
  wispName: string
}
export interface CardIntentProps {
  intent: CardIntent
  deviceId: string
  onClose: () => void
  /** Reads what the plugin offers for it. */
  read: (actionId: 'preview:fetch' | 'media:fetch', input: object) => Promise<unknown>
}

let View: ComponentType<CardIntentProps> | null = null
/** Plugins' own screens draw it; they stand on the conversations that hold the cards. */
export function drawCardIntentsWith(view: ComponentType<CardIntentProps>): void {
  View = view
}
export const cardIntentView = () => View

export function readCardIntent(value: unknown): CardIntent | null {
  const intent = asRecord(value)
  const [id, kind] = [readName(intent?.id), readName(intent?.kind)]
  return intent && id && kind ? { ...intent, id, kind, wispName: readText(intent.wispName) ?? '' } : null
}
