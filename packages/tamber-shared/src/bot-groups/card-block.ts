import type { ChatCardBlock, ChatContentBlock } from '../chat-records.ts'
import { isRecord, type PlainRecord } from '../is-record.ts'

export interface CardKind {
  readonly namespace: string
  readonly schemaRevision: number
}

/** What the card says; null for any other block, and for a newer form of the card than the one that is known. */
export function readCardData(block: unknown, { namespace, schemaRevision }: CardKind): PlainRecord | null {
  if (!isRecord(block) || block.type !== 'card') return null
  if (block.namespace !== namespace || block.schemaRevision !== schemaRevision) return null
  return isRecord(block.data) ? block.data : null
}

/** The first card of its kind. Somebody else wrote the blocks: nothing is taken for granted. */
export function findCard<Card>(blocks: unknown, read: (block: unknown) => Card | null): Card | null {
  for (const block of Array.isArray(blocks) ? blocks : []) {
    const card = read(block)
    if (card !== null) return card
  }
  return null
}

export const cardBlock = (kind: CardKind, fallback: string, data: unknown): ChatCardBlock => ({
  type: 'card',
  ...kind,
  fallback,
  data,
})

/** The single block of a message that is nothing but this block. */
export const onlyBlock = (content: readonly ChatContentBlock[]): ChatContentBlock | null =>
  content.length === 1 ? (content[0] as ChatContentBlock) : null
