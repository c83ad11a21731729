/*
 * Draws the task list as the front screen, either directly or, where the resident list is enabled,
 * inside its container, which is also told whether the route has focus.
 */
import { useIsFocused } from 'expo-router'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { useAsFrontScreen } from '@/ui/navigation/front-screen'
import { ResidentHomeList, useResidentHomeList } from '@/ui/panes/resident-home-list'
import { MobileHome } from './mobile-home'

/**
 * One element for the whole module: React gets the same reference at each render and can skip the
 * list when only the focus changed.
 */
const taskList = <MobileHome />

/** The first screen: its list lives on behind and beside the conversations. */
export function HomeScreen() {
  const styles = useThemedStyles(createStyles)
  const focused = useIsFocused()
  const { enabled } = useResidentHomeList()
  useAsFrontScreen()
  return (
    <View style={styles.screen} testID="devices.screen">
      {enabled ? <ResidentHomeList focused={focused}>{taskList}</ResidentHomeList> : taskList}
    </View>
  )
}

const createStyles = (colors: Palette) => ({ screen: { flex: 1, backgroundColor: colors.surface } }) as const
