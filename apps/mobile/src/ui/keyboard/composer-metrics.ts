import { spacing } from '@/theme/tokens'
/** Side of a round composer control, height of its pills. */
export const MOBILE_COMPOSER_CONTROL_SIZE = 34
export const MOBILE_COMPOSER_TOOL_GAP = 6

export const MOBILE_COMPOSER_VOICE_ANCHOR_RIGHT = spacing.md

export const MOBILE_COMPOSER_VOICE_ANCHOR_CARD_BOTTOM = spacing.sm

/** Beside a send or stop button the voice button floats, one place further in. */
export function resolveMobileComposerVoiceButtonPlacement({ hasTrailingAction }: { hasTrailingAction: boolean }) {
  return { floating: hasTrailingAction, inline: !hasTrailingAction }
}

export function resolveMobileComposerVoiceButtonAnchorStyle(place: { floating: boolean; cardLayout: boolean }) {
  const furtherIn = place.floating ? MOBILE_COMPOSER_CONTROL_SIZE + MOBILE_COMPOSER_TOOL_GAP : 0
  return {
    position: 'absolute',
    top: 0,
    bottom: 0,
    right: MOBILE_COMPOSER_VOICE_ANCHOR_RIGHT + furtherIn,
    zIndex: 2,
    alignItems: 'flex-end',
    justifyContent: place.cardLayout ? 'flex-end' : 'center',
    paddingBottom: place.cardLayout ? MOBILE_COMPOSER_VOICE_ANCHOR_CARD_BOTTOM : 0,
  } as const
}
