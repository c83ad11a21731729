/*
 * Lays out a settings page: a fixed header with a back button, and below it a scrolling column for
 * the groups passed as children. It holds no state; the safe-area insets and the theme shape its
 * spacing and colours.
 */
import { useRouter } from 'expo-router'
import type { ReactNode } from 'react'
import { ScrollView, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { verticalScrollStyle } from '@/platform/touch/vertical-scroll'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { centredColumn } from '@/ui/window/centred-column'

interface FrameProps {
  title: string
  /** Where "back" leads when a link has opened the screen. */
  parent?: '/' | '/settings'
  /**
   * A prefix, not the whole id: 'privacy' would give 'privacy.screen', 'privacy.backButton' and
   * 'privacy.scroll'.
   */
  testID: string
  children: ReactNode
}

/** A page of settings: its name above a column of groups. */
export function SettingsFrame({ title, parent = '/settings', testID, children }: FrameProps) {
  const styles = useThemedStyles(createStyles)
  const router = useRouter()
  // The top inset pads the whole screen, the bottom one only the scrolled content, so groups can
  // pass under the system bar while the last one can still be scrolled clear of it.
  const { top, bottom } = useSafeAreaInsets()
  return (
    <View style={[styles.screen, { paddingTop: top }]} testID={`${testID}.screen`}>
      <SimpleStackHeader
        title={title}
        onBack={() => goBackGuarded(router, parent)}
        backTestID={`${testID}.backButton`}
      />
      <ScrollView
        keyboardShouldPersistTaps="handled"
        style={[verticalScrollStyle, styles.scroll]}
        contentContainerStyle={[styles.content, { paddingBottom: bottom + spacing.xl }]}
        testID={`${testID}.scroll`}
      >
        {children}
      </ScrollView>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    scroll: { flex: 1 },
    content: {
      ...centredColumn,
      gap: spacing.xl,
      padding: spacing.lg,
    },
  }) as const
