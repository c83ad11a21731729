import { parseMailCard } from 'tamber-shared/mail/mail-card'
import { readName } from '@/lib/read-record'
import type { RemoteBlock } from '@/resources/remote-resource-blocks'

export const CARD_ACTIONS = 'plugin-card-actions'
const MAX_CARDS = 32

export interface ShownCard {
  /** Of the card that is shown, which may be a later one than the one asked for. */
  readonly callId: string
  readonly blocks: readonly RemoteBlock[]
}

/** Which mail a card is about, and which card has taken its place. */
function mailOf(blocks: readonly RemoteBlock[]) {
  const data = blocks.find(({ primitive }) => primitive === CARD_ACTIONS)?.data
  const mail = parseMailCard(data?.mail)
  const pluginId = readName(data?.pluginId)
  return mail && pluginId
    ? { supersededBy: mail.supersededBy, id: JSON.stringify([pluginId, mail.accountId, mail.draftId]) }
    : null
}

/** The mail's newest card. A chain that leads elsewhere, or in a circle, leads nowhere. */
export async function readFollowedCard(
  callId: string,
  read: (callId: string) => Promise<readonly RemoteBlock[]>,
): Promise<ShownCard> {
  const broken = () => new Error('NOT_FOUND: Mail replacement unavailable')
  const seen = new Set([callId])
  let shown = { callId, blocks: await read(callId) }
  const first = mailOf(shown.blocks)
  for (let mail = first; mail?.supersededBy; ) {
    const next = mail.supersededBy
    if (seen.has(next) || seen.size >= MAX_CARDS) throw broken()
    seen.add(next)
    shown = { callId: next, blocks: await read(next) }
    mail = mailOf(shown.blocks)
    if (mail?.id !== first?.id) throw broken()
  }
  return shown
}
