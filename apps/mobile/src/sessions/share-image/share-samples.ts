/*
 * Builds small messages and a palette for tests and measurements. In both builders the members
 * passed in are spread last and so replace the defaults.
 */
import type { NormalizedMessage } from '../conversation/messages/normalized-message'
import type { ConversationShareColors } from './layout/shapes'
import type { ConversationShareMessage } from './records/share-message'

/** For tests: messages as far as a shared picture looks at them. */
export const said = (clientId: string, members: Partial<NormalizedMessage> = {}) =>
  ({ key: clientId, kind: 'user', body: clientId, source: { clientId }, ...members }) as NormalizedMessage

/**
 * Unlike the cast above, satisfies has the compiler check the record in full.
 */
export const record = (clientId: string, body: string, members: Partial<ConversationShareMessage> = {}) =>
  ({ clientId, kind: 'assistant', body, ...members }) satisfies ConversationShareMessage

/**
 * Most values are names rather than colours, so what is drawn tells which entry of the palette it
 * took.
 */
export const shareColors: ConversationShareColors = {
  ...{ background: 'white', border: 'border', codeSurface: 'code', inlineCode: 'inline', surfaceChip: 'chip' },
  ...{ surfaceElevated: 'raised', textPrimary: 'primary', textSecondary: 'secondary', textTertiary: 'tertiary' },
  ownUserBubble: { background: 'own' },
  dark: false,
  syntax: {
    ...{ comment: 'comment', function: 'function', keyword: 'keyword' },
    ...{ number: 'number', property: 'property', string: 'string' },
  },
}
