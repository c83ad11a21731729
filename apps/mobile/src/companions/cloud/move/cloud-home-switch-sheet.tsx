/*
 * Lets the user pick the computer that a companion of the cloud shall move to. The hand-over hook
 * owns the state, and its kind selects what the sheet shows: a placeholder, a note, the progress
 * or the list of targets. A tap on a target asks for confirmation before the move starts, and a
 * busy companion leads to a second question that repeats the move with a choice. An error is
 * separate from that state and appears beneath whatever is shown.
 */
import { useRef } from 'react'
import { View } from 'react-native'
import type { CompanionCloudRemoteTarget } from 'tamber-shared/companion-cloud'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Spinner } from '@/ui/notices/spinner'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { Text } from '@/ui/text/text'
import { type HandOverOptions, useHandOver } from './use-hand-over'

type Target = CompanionCloudRemoteTarget
/**
 * The sheet answers `onBusy` itself, so its callers can't pass one.
 */
type SheetProps = Omit<HandOverOptions, 'onBusy'> & { onClose(): void }

/** Moves a companion of the cloud from its home to another computer. */
export function CloudHomeSwitchSheet({ onClose, ...props }: SheetProps) {
  const { visible, name, homeName } = props
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // Notes and errors from the hook are keys below this prefix, not finished texts.
  const say = (key: string, values?: Record<string, string>) => t(`devices.cloudCompanion.${key}`, values)
  const cancel = { label: t('devices.common.cancel'), style: 'cancel' as const }
  // Breaks a circle: the hook needs `askWhenBusy` as an option, while `askWhenBusy` needs the
  // `move` that the hook returns.
  const move = useRef<ReturnType<typeof useHandOver>['move']>(undefined)

  // The first attempt goes out without a second argument; only this answer adds 'stop' or 'wait'.
  // Cancelling starts nothing further from here.
  const askWhenBusy = (target: Target) => {
    const values = { name, device: target.name }
    showAlert({
      title: say('busyTitle', values),
      message: say('busyDescription', values),
      buttons: [
        cancel,
        { label: say('busyStop'), style: 'destructive', onPress: () => void move.current?.(target, 'stop') },
        { label: say('busyWait'), onPress: () => void move.current?.(target, 'wait') },
      ],
    })
  }
  const handOver = useHandOver({ ...props, onBusy: askWhenBusy })
  const { state, error } = handOver
  // Set on each render, so a button pressed in an alert that has been open for a while calls the
  // latest `move`, not the one from when the alert appeared.
  move.current = handOver.move

  const askFirst = (target: Target) => {
    const values = { name, device: target.name }
    const older = target.outdated ? `\n\n${say('olderTargetNote', values)}` : ''
    showAlert({
      title: say('moveTitle', values),
      message: say('moveDescription', values) + older,
      buttons: [cancel, { label: say('moveAction', values), onPress: () => void handOver.move(target) }],
    })
  }
  // `filter(Boolean)` drops the `false` of a target that is up to date, so the separator appears
  // only for an outdated one. A target with an empty name is called an unknown device.
  const labelOf = (target: Target) =>
    [say('moveTo', { device: target.name || say('unknownDevice') }), target.outdated && say('olderTarget')]
      .filter(Boolean)
      .join(' · ')
  // The sheet can't be dismissed while a move is under way, but it can once the connection was cut
  // off and the phone is only looking for the companion's home.
  return (
    <CompanionSheet
      visible={visible}
      title={say('homeTitle')}
      onClose={onClose}
      preventDismiss={state.kind === 'moving' && !state.isCutOff}
      testID="cloudHome.sheet"
    >
      {state.kind === 'loading' ? <RemoteListSyncingPlaceholder /> : null}
      {state.kind === 'note' ? <ContextSheetNote text={say(state.note, { device: homeName })} /> : null}
      {state.kind === 'moving' ? (
        <View style={styles.wait}>
          <Spinner />
          <Text accessibilityLiveRegion="polite" style={styles.text}>
            {say(state.isCutOff ? 'lookingForHome' : 'moving', { name, device: state.target.name })}
          </Text>
        </View>
      ) : null}
      {state.kind === 'ready' ? (
        <ContextSheetGroup label={say('runsOn', { device: homeName })}>
          {state.targets.map((target) => (
            <ContextSheetRow
              key={target.deviceId}
              label={labelOf(target)}
              trailing="chevron"
              onPress={() => askFirst(target)}
              testID={`cloudHome.target.${target.deviceId}`}
            />
          ))}
        </ContextSheetGroup>
      ) : null}
      {error ? (
        <View accessibilityRole="alert">
          <ContextSheetNote
            tone="error"
            text={say(error.text, { name, device: error.target.name })}
            testID="cloudHome.error"
          />
        </View>
      ) : null}
    </CompanionSheet>
  )
}

const createStyles = (colors: Palette) =>
  ({
    wait: { alignItems: 'center', gap: spacing.md, padding: spacing.xl },
    text: { ...textStyles.body, textAlign: 'center', color: colors.textPrimary },
  }) as const
