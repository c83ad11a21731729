/*
 * Draws the bar above a previewed file: a close button, the file's name on one line and a
 * pull-down menu. The menu holds an entry of its own for file information, followed by the actions
 * the caller passes. Each entry's key serves as the menu id, and a chosen id is looked up in the
 * same list to run its `onPress`.
 */
import { Ellipsis, X } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { shownFileName } from '@/labels/remote-file-names'
import { showAlert } from '@/platform/device/alerts'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import { Text } from '@/ui/text/text'

/**
 * Fixed and exported, so that other layouts can reckon with the height of the bar.
 */
export const PREVIEW_HEADER_HEIGHT = 64
/**
 * Taken by the information entry; a caller's action under this key would never run, since the
 * lookup stops at the first match.
 */
const INFO = 'preview.fileInfo'

export interface PreviewAction {
  /**
   * Must be unique among the actions, because the menu hands back just this key.
   */
  key: string
  label: string
  onPress: () => void
  disabled?: boolean
}
interface PreviewHeaderProps {
  name: string
  /** Told by the menu's first entry. */
  detail?: string
  onClose: () => void
  actions?: readonly PreviewAction[]
  closeTestID?: string
}

/** Above every file that fills the screen: what it is, the way back and what can be done with it. */
export function PreviewHeader(props: PreviewHeaderProps) {
  const { name, detail, onClose, actions = [], closeTestID = 'preview.close' } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Shared by both icons, so they keep the same size, stroke and colour.
  const icon = { size: iconSize.action, strokeWidth: iconStroke.regular, color: colors.textPrimary }
  // Built anew on every render, so labels and handlers follow the caller's current state. The
  // information entry has no `disabled` field, which is why the menu mapping tests for it with
  // `in`.
  const entries = [
    {
      ...{ key: INFO, label: t('files.preview.browserFileInfo') },
      // Without a `detail` the alert shows the name alone.
      onPress: () => showAlert({ title: shownFileName(name), message: detail }),
    },
    ...actions,
  ]
  return (
    <View style={styles.header} testID="preview.header">
      <HomeHeaderGlassButton
        accessibilityLabel={t('message.attachmentPreview.close')}
        onPress={onClose}
        testID={closeTestID}
      >
        <X {...icon} />
      </HomeHeaderGlassButton>
      <Text accessibilityRole="header" numberOfLines={1} style={styles.title} testID="preview.title">
        {shownFileName(name)}
      </Text>
      <NativePullDownMenu
        accessibilityLabel={t('message.attachmentPreview.more')}
        actions={entries.map(({ key, label, ...entry }) => ({
          ...{ id: key, title: label },
          disabled: 'disabled' in entry ? entry.disabled : undefined,
        }))}
        onAction={(id) => entries.find(({ key }) => key === id)?.onPress()}
        testID="preview.more"
      >
        <HomeHeaderGlassButton accessibilityLabel={t('message.attachmentPreview.more')}>
          <Ellipsis {...icon} />
        </HomeHeaderGlassButton>
      </NativePullDownMenu>
    </View>
  )
}

/**
 * Takes the palette as a parameter so the title's colour follows the theme; `as const` keeps
 * values such as 'row' as literal types, which style props require.
 */
const createStyles = (colors: Palette) =>
  ({
    header: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      height: PREVIEW_HEADER_HEIGHT,
      paddingHorizontal: spacing.sm,
    },
    title: {
      ...textStyles.body,
      flex: 1,
      fontWeight: fontWeight.semibold,
      textAlign: 'center',
      color: colors.textPrimary,
    },
  }) as const
