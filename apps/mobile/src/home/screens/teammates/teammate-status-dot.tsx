/*
 * Draws a small colored circle over the corner of its parent to show a teammate's status, and
 * nothing at all for an idle one.
 */
import { View } from 'react-native'
import { TEAMMATE_AVATAR, type TeammateStatus } from '@/chat/teammate-status'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'

/**
 * Holds names of theme colors, not the colors themselves, so the dot follows the theme. Idle has
 * no entry because the component returns before the lookup.
 */
const COLORS = {
  awaiting: 'statusAwaiting',
  error: 'statusError',
  running: 'statusAccent',
  done: 'statusDone',
  unread: 'botUnread',
} as const

/** Sits on the corner of a teammate's picture. */
export function TeammateStatusDot({ status }: { status: TeammateStatus }) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  if (status === 'idle') return null
  // A React Native border lies inside the width, so it is added twice to keep the fill at `dot`: a
  // dot of 8 with a border of 2 needs a view of 12.
  const { dot, border } = TEAMMATE_AVATAR
  return (
    <View
      role="img"
      accessibilityLabel={t(`devices.companions.avatarStatus.${status}`)}
      testID={`teammate.status.${status}`}
      style={{
        ...{ position: 'absolute', right: -1, bottom: -1, borderRadius: radius.pill },
        ...{ width: dot + 2 * border, height: dot + 2 * border, borderWidth: border },
        ...{ borderColor: colors.surface, backgroundColor: colors[COLORS[status]] },
      }}
    />
  )
}
