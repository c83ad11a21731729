/*
 * Draws where the companion lives and the sheet for choosing another computer. Both components are
 * views over the object from useHomeMove and keep no state of their own: presses call its
 * openPicker, closePicker or move, and its values decide the busy row, the news line and whether
 * the sheet is visible.
 */
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { Text } from '@/ui/text/text'
import type { SwitchTarget } from '../move/home-switch'
import type { useHomeMove } from './use-home-move'

interface StatusProps {
  name: string
  home: SwitchTarget
  isHomeAway: boolean
  deviceNames: ReadonlyMap<string, string>
  /** The roster could not be read. */
  isOutdated: boolean
  move: ReturnType<typeof useHomeMove>
}

/** Where the companion lives, whether it can be reached there, and the way to another computer. */
export function HomeStatus({ name, home, isHomeAway, deviceNames, isOutdated, move }: StatusProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // The device defaults to the present home, and texts about a move pass another name. For a
  // companion moving from Desk to Attic the banner is given Desk, the news Attic.
  const say = (key: string, device = home.name) => t(`devices.cloudCompanion.${key}`, { name, device })
  const { state, notice } = move
  // At most one piece of news shows. A notice goes before the phase, and a roster that couldn't be
  // read is mentioned only in idle, where no move has anything to tell. Every phase returns, so
  // with strict null checks a new phase without a case fails to compile.
  const news = (): string | null => {
    if (notice) return say(notice)
    switch (state.phase) {
      case 'idle':
        return isOutdated ? say('rosterFailed') : null
      case 'requesting':
      case 'waiting':
        return say('moving', state.target.name)
      // The companion didn't live where the user saw it. If the real home is known, the text names
      // it: a move that expected the studio while the companion is on the desk says that it lives
      // on the desk. Without a known home a general text stands in.
      case 'conflict':
        return state.homeDeviceId
          ? say('livesOn', deviceDisplayName(state.homeDeviceId, deviceNames.get(state.homeDeviceId) ?? ''))
          : say('switchConflict')
      case 'failed':
        return say('switchFailed', state.target.name)
      case 'timeout':
        return say('switchTimeout', state.target.name)
    }
  }
  // Null leaves the news line out altogether, so no empty text takes up a gap in the block.
  const text = news()
  return (
    <View style={styles.block}>
      <View style={styles.banner} testID="cloudCompanion.banner">
        <Text style={styles.title}>{say(isHomeAway ? 'homeAwayTitle' : 'homeHereTitle')}</Text>
        <Text style={styles.copy}>{say(isHomeAway ? 'homeAwayCopy' : 'homeHereCopy')}</Text>
      </View>
      <ContextSheetRow
        label={say('switchAction')}
        trailing="chevron"
        busy={move.isBusy}
        onPress={() => void move.openPicker()}
        testID="cloudCompanion.switch"
      />
      {text ? (
        <Text accessibilityLiveRegion="polite" style={styles.news} testID="cloudCompanion.news">
          {text}
        </Text>
      ) : null}
    </View>
  )
}

/** The computers to which the companion can move. */
export function HomePicker({ move }: { move: ReturnType<typeof useHomeMove> }) {
  // Rows are keyed by device id because two computers can bear the same name. A press hands the
  // whole target to the move, whose state then supplies the name for the news.
  const { t } = useTranslation()
  return (
    <CompanionSheet
      visible={move.isPicking}
      title={t('devices.cloudCompanion.homeTitle')}
      onClose={move.closePicker}
      testID="cloudCompanion.picker"
    >
      <ContextSheetGroup>
        {move.candidates.map((target) => (
          <ContextSheetRow
            key={target.deviceId}
            label={t('devices.cloudCompanion.moveTo', { device: deviceDisplayName(target.deviceId, target.name) })}
            trailing="chevron"
            onPress={() => void move.move(target)}
            testID={`cloudCompanion.target.${target.deviceId}`}
          />
        ))}
      </ContextSheetGroup>
    </CompanionSheet>
  )
}

/**
 * The banner's border uses the thinnest line that the display can draw, so its width in points
 * differs with the pixel density.
 */
const createStyles = (colors: Palette) =>
  ({
    block: { paddingTop: spacing.md, gap: spacing.xs },
    banner: {
      gap: spacing.xs,
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    title: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    copy: { ...textStyles.footnote, color: colors.textSecondary },
    news: { ...textStyles.footnote, color: colors.textSecondary, paddingBottom: spacing.sm },
  }) as const
