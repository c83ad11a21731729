/*
 * Lays out a card's title in a row between an optional avatar and an optional trailing control.
 * The companion context decides whether the avatar and the kind are drawn.
 */
import { type ReactNode, useContext } from 'react'
import { View } from 'react-native'
import { spacing } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { CompanionLookContext } from './companion-look'
import { useRequestStyles } from './request-styles'

interface CardHeadingProps {
  title: string
  /** Above the panel's own header names the kind; in chats the card does. */
  kind?: string
  avatar?: ReactNode
  trailing?: ReactNode
  /**
   * Reaches the row only under the companion look; elsewhere it is dropped, and a lookup by this
   * id finds no heading.
   */
  testID?: string
}

export function CardHeading({ title, kind, avatar, trailing, testID }: CardHeadingProps) {
  const styles = useRequestStyles()
  const { companion } = useContext(CompanionLookContext)
  return (
    <View
      style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm }}
      testID={companion ? testID : undefined}
    >
      {companion ? avatar : null}
      <View style={[styles.cardHeader, { flex: 1, minWidth: 0 }]}>
        <Text accessibilityRole="header" style={styles.title}>
          {title}
        </Text>
        {companion && kind ? <Text style={styles.kind}>{kind}</Text> : null}
      </View>
      {trailing}
    </View>
  )
}
