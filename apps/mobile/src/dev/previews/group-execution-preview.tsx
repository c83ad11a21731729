/*
 * Shows a group chat in a centred column of phone width, also in a wider window. The address picks
 * the width and the group. The geometry context and the pane viewport both carry the reduced
 * width, so that the screen inside lays itself out for the column and not for the window.
 */
import { useLocalSearchParams } from 'expo-router'
import { useMemo } from 'react'
import { View } from 'react-native'
import { BotGroupChatScreen } from '@/chat/group-screen/group-screen'
import { useTheme } from '@/theme/theme-provider'
import { GeometryContext, useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { PaneViewportProvider } from '@/ui/window/pane-viewport'
import { DESKTOP } from '../inside/world-inside'

const GROUPS = ['execution-qa', 'execution-qa-work', 'execution-qa-talk']
const WIDE = 393
const NARROW = 320

/** A group as it stands on a narrow phone, whatever the window. */
export default function GroupExecutionPreview() {
  const { colors } = useTheme()
  const window = useAdaptiveWindow()
  const params = useLocalSearchParams<{ width?: string; groupId?: string }>()
  // Only 393 selects the wide column; other values and none give 320. A window of 300 stays at
  // 300.
  const width = Math.min(window.width, params.width === String(WIDE) ? WIDE : NARROW)
  // An unknown id falls back to the first group instead of reaching the screen.
  const groupId = GROUPS.find((id) => id === params.groupId) ?? 'execution-qa'
  // Memoised because a new object on each render would make all readers of the context render
  // again.
  const column = useMemo(() => ({ ...window, width, regularWidth: false }), [window, width])
  // The left edge of the centred column: in a window of 1,000 a column of 320 begins at 340.
  const viewport = { x: (window.width - width) / 2, y: 0, width, height: window.height }
  return (
    <View style={{ flex: 1, alignItems: 'center', backgroundColor: colors.surface }}>
      <View style={{ width, height: '100%' }}>
        <GeometryContext.Provider value={column}>
          <PaneViewportProvider viewport={viewport}>
            <BotGroupChatScreen
              key={`${width} ${groupId}`}
              {...{ groupId, deviceId: DESKTOP, deviceName: '', threadRootId: '', messageId: '' }}
            />
          </PaneViewportProvider>
        </GeometryContext.Provider>
      </View>
    </View>
  )
}
