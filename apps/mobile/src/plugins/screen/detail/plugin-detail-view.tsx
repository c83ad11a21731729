/*
 * Lays out the detail of one plugin: its identity and switch, then either the facts about it or
 * its settings, and a bar of task buttons at the bottom. `PluginDetailView` hands its props on
 * whole to `Facts`, which passes them to `StatusNotice`. What can be shown or pressed follows from
 * `model` together with `online`, `busy` and `enabled`, and each press goes back to the caller
 * through a callback. The only state kept here is whether the tool list is expanded and whether it
 * overflows.
 */
import { type ReactNode, useState } from 'react'
import { ScrollView, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { verticalScrollStyle } from '@/platform/touch/vertical-scroll'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import { Text } from '@/ui/text/text'
import { PluginNotice } from '../../management/plugin-notice'
import { PluginIcon } from '../list/plugin-icon'
import { useDetailStyles } from './detail-styles'
import { PluginPermissionCard } from './permission-card'
import { type PluginDetailModel, pluginDetailNotices } from './plugin-detail-model'
import { PluginToolChips } from './tool-chips'

const ICON = 72

export interface PluginDetailProps {
  row: RemoteCollectionRow
  /**
   * Comes beside `model` and is not worked out from it: the switch shows this value, while
   * `model.canToggle` says whether it can be moved.
   */
  enabled: boolean
  /** Something is asked of the plugin. */
  busy: boolean
  /**
   * Without a connection the open, settings and readme buttons are disabled and the task bar is
   * gone.
   */
  online: boolean
  model: PluginDetailModel
  /**
   * Puts `settingsContent` in the place of the facts, hides the switch and the task bar, and
   * halves the icon from 72 to 36.
   */
  settingsOpen: boolean
  settingsContent: ReactNode
  /** Where the plugin lives. */
  previewLabel: string
  /** What its computer is doing with it, or wants to know. */
  notices?: ReactNode
  onEnabledChange: (enabled: boolean) => void
  onOpen: () => void
  /**
   * Does not say which action was pressed: the caller has to go by `model.statusAction`.
   */
  onResolveStatus: () => void
  onSettings: () => void
  onReadme: () => void
  onNewTask: () => void
  onChooseTask: () => void
}

/** What a plugin is, what it may do, and what can be done with it. */
export function PluginDetailView(props: PluginDetailProps) {
  const { row, model, busy, online, settingsOpen } = props
  const { t, language } = useTranslation()
  const styles = useDetailStyles()
  const { bottom } = useSafeAreaInsets()
  const { display } = row.item
  const title = resolveRemoteText(display.title, language)
  // The task bar stands outside the scroll view, so it stays in place while the facts move. Its
  // bottom padding adds 12 to the safe area: an inset of 34 gives 46.
  return (
    <View style={styles.scroll} testID="plugins.detail">
      <ScrollView
        keyboardShouldPersistTaps="handled"
        style={verticalScrollStyle}
        contentContainerStyle={styles.content}
      >
        <View style={styles.identity}>
          <PluginIcon source={display.avatar?.value} size={settingsOpen ? ICON / 2 : ICON} />
          <View style={styles.names}>
            <Text accessibilityRole="header" numberOfLines={2} style={styles.name}>
              {title}
            </Text>
            <Text numberOfLines={1} style={styles.note}>
              {props.previewLabel}
            </Text>
          </View>
          {settingsOpen ? null : (
            <NativeSwitch
              accessibilityLabel={t('plugins.detail.enabled', { name: title })}
              disabled={!model.canToggle || busy}
              onValueChange={props.onEnabledChange}
              testID="plugins.detail.switch"
              value={props.enabled}
            />
          )}
        </View>
        {settingsOpen ? props.settingsContent : <Facts {...props} />}
      </ScrollView>
      {settingsOpen || !model.canUseTasks || !online ? null : (
        <View style={styles.bar}>
          <View style={[styles.barActions, { paddingBottom: bottom + 12 }]}>
            <MainWindowActionButton
              grow
              style={{ minHeight: 48 }}
              action={{
                label: t('plugins.detail.chooseTask'),
                onPress: props.onChooseTask,
                testID: 'plugins.chooseTask',
              }}
            />
            <MainWindowActionButton
              grow
              style={{ minHeight: 48 }}
              action={{
                label: t('plugins.detail.newTask'),
                tone: 'primary',
                onPress: props.onNewTask,
                testID: 'plugins.newTask',
              }}
            />
          </View>
        </View>
      )}
    </View>
  )
}

function Facts(props: PluginDetailProps) {
  const { model, online } = props
  const { t } = useTranslation()
  const styles = useDetailStyles()
  // Only `loading` is used here, as `StatusNotice` works out `top` for itself. Facts that are
  // already known are still drawn under the placeholder.
  const { loading } = pluginDetailNotices(model)
  // The model leaves a list undefined when it has none; the empty defaults let the code below map
  // and count without asking.
  const { details = [], version, description, permissions = [], tools = [] } = model
  // Collected first so that the group is left out altogether when there is no row to put in it.
  const rows = [
    ...(version ? [<InfoRow key="version" label={t('plugins.detail.version')} value={version} />] : []),
    ...details.map(({ key, title, value }) => <InfoRow key={key} label={title} value={value} />),
    ...(model.readme
      ? [
          <ActionInfoRow
            key="readme"
            label={t('plugins.detail.readme')}
            onPress={props.onReadme}
            disabled={!online}
            testID="plugins.readme"
          />,
        ]
      : []),
  ]
  // Opening needs the plugin to be enabled as well as online. Settings need only the connection,
  // so a disabled plugin can still be set up.
  return (
    <>
      <StatusNotice {...props} />
      {props.notices}
      {loading ? <RemoteListSyncingPlaceholder /> : null}
      {model.mainSurface || model.hasSettings ? (
        <View style={styles.chips}>
          {model.mainSurface ? (
            <MainWindowActionButton
              grow
              action={{
                ...{ label: t('plugins.open'), onPress: props.onOpen, testID: 'plugins.detail.open' },
                disabled: !online || !props.enabled,
              }}
            />
          ) : null}
          {model.hasSettings ? (
            <MainWindowActionButton
              grow
              action={{
                ...{
                  label: t('plugins.detail.settings'),
                  onPress: props.onSettings,
                  testID: 'plugins.detail.settings',
                },
                disabled: !online,
              }}
            />
          ) : null}
        </View>
      ) : null}
      {description ? (
        <Text selectable style={styles.text}>
          {description}
        </Text>
      ) : null}
      {rows.length > 0 ? <SettingsGroup>{rows}</SettingsGroup> : null}
      {permissions.length > 0 ? <PluginPermissionCard permissions={permissions} /> : null}
      {tools.length > 0 ? <Tools tools={tools} /> : null}
    </>
  )
}

/**
 * The button that shows all or less appears only after the chips have reported through
 * `onOverflowChange` that they don't fit. A list that fits gets none.
 */
function Tools({ tools }: { tools: readonly { name: string }[] }) {
  const { t } = useTranslation()
  const styles = useDetailStyles()
  const [expanded, setExpanded] = useState(false)
  const [overflows, setOverflows] = useState(false)
  return (
    <View style={styles.section}>
      <View style={styles.headingRow}>
        <Text accessibilityRole="header" style={styles.heading}>
          {t('plugins.detail.tools')}
        </Text>
        {overflows ? (
          <MainWindowActionButton
            density="compact"
            action={{
              label: t(expanded ? 'plugins.detail.showLess' : 'plugins.detail.showAll'),
              onPress: () => setExpanded(!expanded),
            }}
          />
        ) : null}
      </View>
      <PluginToolChips tools={tools} expanded={expanded} onOverflowChange={setOverflows} />
    </View>
  )
}

/** Why the plugin can't be used as it is, with the way out where there is one. */
function StatusNotice({ model, busy, onResolveStatus }: PluginDetailProps) {
  const { t } = useTranslation()
  const { status, statusAction } = model
  const { top } = pluginDetailNotices(model)
  // `top` goes before the plain status: a fused plugin that also needs setup is told as "fused",
  // while a disabled one without a `top` is told as "disabled". Loading is left to the placeholder
  // in `Facts`.
  const told = top ?? (status === 'loading' ? undefined : status)
  if (!told) return null
  // Missing names come before expired ones: missing A and expired B read "A, B". They are shown
  // only when the notice is about required setup.
  const names = [...model.missing, ...model.expired].join(', ')
  const isSetup = told === 'setupRequired' && names !== ''
  // Title and action texts are looked up by name, so a new status or action needs its own
  // translation. For "fused" the button is left out, because `statusAction` belongs to the status
  // beneath it and not to what the notice says.
  return (
    <PluginNotice
      icon={told === 'offline' ? 'offline' : told === 'disabled' ? 'info' : 'warning'}
      title={t(`plugins.detail.status.${told}`)}
      detail={isSetup ? names : undefined}
      testID={`plugins.detail.status.${told}`}
      actions={
        statusAction && told !== 'fused'
          ? [
              {
                ...{
                  label: t(`plugins.detail.action.${statusAction}`),
                  testID: `plugins.detail.action.${statusAction}`,
                },
                ...{ disabled: busy, onPress: onResolveStatus },
              },
            ]
          : []
      }
    />
  )
}
