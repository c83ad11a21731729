/*
 * Renders one plugin scenario at a time below a header that counts them. The route only picks
 * where to start; after that the position lives in component state and is not written back to the
 * address. Both header buttons work through React keys, so the scene below is mounted anew rather
 * than updated.
 */
import { useLocalSearchParams } from 'expo-router'
import { useState } from 'react'
import { View } from 'react-native'
import { SafeAreaView } from 'react-native-safe-area-context'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { noticeScenario, PLUGIN_NOTICE_SCENARIOS } from './plugin-notice-scenarios'
import { PluginNoticeScene } from './plugin-notice-scene'

/** Steps through all that can be said of a plugin, from the scenario that the address names. */
export default function PluginNoticePreview() {
  const { scenario = '' } = useLocalSearchParams<{ scenario?: string }>()
  // A missing or unknown name gives -1 from indexOf, which becomes 0, the first scenario.
  const start = Math.max(0, PLUGIN_NOTICE_SCENARIOS.indexOf(scenario))
  // The key is needed because useState reads its initial value only on mount; without it a new
  // address would leave the old index standing.
  return <Stepper key={start} start={start} />
}

function Stepper({ start }: { start: number }) {
  const { colors } = useTheme()
  const back = useGuardedBack()
  // Next wraps from the last index to 0 and sets resets back to 0. Reset raises only the counter,
  // which is part of the scene's key and so discards the scene's state.
  const [{ index, resets }, show] = useState({ index: start, resets: 0 })
  const count = PLUGIN_NOTICE_SCENARIOS.length
  const name = PLUGIN_NOTICE_SCENARIOS[index] ?? 'ready'
  const button = (label: string, onPress: () => void) => (
    <MainWindowActionButton
      density="compact"
      style={{ minHeight: 44 }}
      action={{ label, accessibilityLabel: `QA ${label}`, testID: `qa.plugin.${label.toLowerCase()}`, onPress }}
    />
  )
  return (
    <SafeAreaView style={{ flex: 1, backgroundColor: colors.surface }}>
      <SimpleStackHeader
        title={`QA ${index + 1}/${count}`}
        onBack={back}
        right={
          <View style={{ flexDirection: 'row', gap: spacing.xs }}>
            {button('Reset', () => show({ index, resets: resets + 1 }))}
            {button('Next', () => show({ index: (index + 1) % count, resets: 0 }))}
          </View>
        }
      />
      <PluginNoticeScene key={`${name} ${resets}`} scenario={noticeScenario(name)} />
    </SafeAreaView>
  )
}
