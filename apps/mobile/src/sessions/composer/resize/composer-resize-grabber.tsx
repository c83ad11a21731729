import { View } from 'react-native'
import { GestureDetector } from 'react-native-gesture-handler'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import type { ComposerResize } from './use-composer-resize'

/** The handle at the top of the open composer. */
export function ComposerResizeGrabber({ resize, testID }: { resize: ComposerResize; testID: string }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <GestureDetector gesture={resize.gesture}>
      <View
        accessible
        accessibilityRole="adjustable"
        accessibilityLabel={t('composer.resize.label')}
        accessibilityActions={[{ name: 'increment' }, { name: 'decrement' }]}
        onAccessibilityAction={({ nativeEvent }) =>
          resize.adjustByLine(nativeEvent.actionName === 'increment' ? 1 : -1)
        }
        style={styles.area}
        testID={testID}
      >
        <View style={styles.bar} />
      </View>
    </GestureDetector>
  )
}

const createStyles = (colors: Palette) =>
  ({
    area: { height: 20, marginTop: -10, marginBottom: -8, alignItems: 'center', justifyContent: 'center' },
    bar: { width: 32, height: 4, borderRadius: radius.pill, backgroundColor: colors.sheetGrabber },
  }) as const
