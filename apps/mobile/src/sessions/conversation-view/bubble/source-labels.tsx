/*
 * Shows the small labels that tell where a message came from: a shared author, a group, an
 * automation, another session, a plugin or a device. MessageSourceLabels decides which of them
 * apply, and the component for each origin works out its icon, name, ids and press handler. They
 * all end in SourceLabelWithId, which draws the row and keeps for itself whether the ids are
 * unfolded. Opening a session or a device goes back out through the row's actions.
 */
import { Monitor, Plug, Send, Smartphone, Timer } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import { parseSourceSessionTarget, shouldShowSourceDevice } from '../../presentation/messages/message-source'
import {
  automationOriginLabel,
  sessionOriginLabel,
  sourceDeviceLabel,
  sourceIdText,
  sourcePluginLabel,
} from '../../presentation/messages/message-source-labels'
import { useRemoteDeviceIdentity } from '../../store/use-session-store'
import type { MessageRowActions } from '../row-actions'

type Align = 'user' | 'agent'
interface SourceLabelWithIdProps {
  accessibilityLabel?: string
  align: Align
  icon?: ReactNode
  label: string
  /** The ids behind the name, shown after a long press. */
  idText?: string
  /**
   * Its presence also makes the label a button for assistive technology; without it the role is
   * text.
   */
  onPress?: () => void
  openHint?: string
  testID?: string
}

/** Where a message came from. */
export function SourceLabelWithId(props: SourceLabelWithIdProps) {
  const { align, icon, label, idText, onPress, openHint, testID } = props
  const styles = useThemedStyles(createStyles)
  // Belongs to this one label and is flipped by a long press. The ids are drawn only while idText
  // is there too, so a label that loses its ids shows no empty line.
  const [showsId, setShowsId] = useState(false)
  // The opening hint counts only when there is something to press, which lets callers pass
  // openHint in any case. With a handler and ids both are joined by a space; with neither the
  // result is an empty string, which is passed on as undefined.
  const hint = [onPress && openHint, idText].filter(Boolean).join(' ')
  return (
    <View style={align === 'user' ? styles.userStack : styles.stack}>
      <Touchable
        accessibilityLabel={props.accessibilityLabel ?? label}
        accessibilityHint={hint || undefined}
        accessibilityRole={onPress ? 'button' : 'text'}
        disabledStyle={null}
        hitSlop={8}
        onLongPress={idText ? () => setShowsId(!showsId) : undefined}
        onPress={onPress}
        style={styles.row}
        testID={testID}
      >
        {icon}
        <Text numberOfLines={1} style={styles.label}>
          {label}
        </Text>
      </Touchable>
      {showsId && idText ? (
        <Text selectable style={styles.label} testID={testID && `${testID}Id`}>
          {idText}
        </Text>
      ) : null}
    </View>
  )
}

/** The picture in front of a label. */
function useIconLook() {
  // A hook because the colour comes from the theme; the result is spread onto the icon.
  const { colors } = useTheme()
  return { size: iconSize.xs, strokeWidth: iconStroke.thin, color: colors.textTertiary }
}

interface SessionOriginLabelProps {
  align: Align
  origin: NonNullable<NormalizedMessage['sessionOrigin']>
  onOpen?: (senderSessionId: string) => void
  sourceMeta: NormalizedMessage['source']['agentMeta']
}

function SessionOriginLabel({ align, origin, onOpen, sourceMeta }: SessionOriginLabelProps) {
  const { t } = useTranslation()
  const look = useIconLook()
  const sender = origin.senderSessionId
  const senderId = sender ? t('message.renderer.sourceSessionId', { id: sender }) : undefined
  // Three things are needed to open the sender: its id, a handler, and an id that
  // parseSourceSessionTarget accepts. If one is missing the label stays as plain text, and a long
  // press can still show the ids.
  const canOpen = sender && onOpen && parseSourceSessionTarget(sender)
  // Ids from the source meta come first; the sender's id stands in only when sourceIdText gives
  // null or undefined.
  return (
    <SourceLabelWithId
      align={align}
      icon={<Send {...look} />}
      idText={sourceIdText(sourceMeta) ?? senderId}
      label={sessionOriginLabel(origin)}
      onPress={canOpen ? () => onOpen(sender) : undefined}
      openHint={t('message.renderer.openSessionOrigin')}
      testID="message.sessionOrigin"
    />
  )
}

interface AutomationOriginLabelProps {
  align: Align
  origin: NonNullable<NormalizedMessage['automationOrigin']>
}

function AutomationOriginLabel({ align, origin }: AutomationOriginLabelProps) {
  const { t } = useTranslation()
  const look = useIconLook()
  // There is no handler for automations, so the schedule id, when there is one, is reached by a
  // long press alone.
  const { scheduleId } = origin
  return (
    <SourceLabelWithId
      align={align}
      icon={<Timer {...look} />}
      idText={scheduleId ? t('message.renderer.sourceAutomationId', { id: scheduleId }) : undefined}
      label={automationOriginLabel(origin)}
      testID="message.automationOrigin"
    />
  )
}

interface SourceDeviceLabelProps {
  align: Align
  device: NonNullable<NormalizedMessage['sourceDevice']>
  onOpen?: (deviceId: string) => void
}

function SourceDeviceLabel({ align, device, onOpen }: SourceDeviceLabelProps) {
  const { t } = useTranslation()
  const look = useIconLook()
  const devices = useRemoteDeviceIdentity()
  const { deviceId, platform } = device
  // Only 'mobile' gets the phone; every other platform value, a missing one included, gets the
  // monitor. The handler is wrapped only if there is one, since a function that is always there
  // would make the label a button that does nothing.
  return (
    <SourceLabelWithId
      align={align}
      icon={platform === 'mobile' ? <Smartphone {...look} /> : <Monitor {...look} />}
      idText={deviceId ? t('message.renderer.sourceDeviceId', { id: deviceId }) : undefined}
      label={sourceDeviceLabel(device, devices)}
      onPress={onOpen && (() => onOpen(deviceId))}
      openHint={t('message.renderer.openSourceDeviceHint', { id: deviceId })}
      testID="message.sourceDevice"
    />
  )
}

interface SourcePluginLabelProps {
  align: Align
  plugin: NonNullable<NormalizedMessage['sourcePlugin']>
  sourceMeta: NormalizedMessage['source']['agentMeta']
}

function SourcePluginLabel({ align, plugin, sourceMeta }: SourcePluginLabelProps) {
  const { t } = useTranslation()
  const look = useIconLook()
  // As with sessions, the ids of the source meta win over the plugin's own id.
  const { pluginId } = plugin
  return (
    <SourceLabelWithId
      align={align}
      icon={<Plug {...look} />}
      idText={
        sourceIdText(sourceMeta) ?? (pluginId ? t('message.renderer.sourcePluginId', { id: pluginId }) : undefined)
      }
      label={sourcePluginLabel(plugin)}
      testID="message.sourcePlugin"
    />
  )
}

interface MessageSourceLabelsProps {
  message: NormalizedMessage
  align: Align
  actions: MessageRowActions
}

/** The labels above a message, in their order. */
export function MessageSourceLabels({ message, align, actions }: MessageSourceLabelsProps) {
  const { t } = useTranslation()
  // Splits the labels: author, session, plugin and device are for user messages, the group is for
  // the others, and an automation is shown on both. A user message with both a session and a
  // plugin origin shows only the plugin.
  const isUser = message.kind === 'user'
  const { sourceGroup, automationOrigin, sessionOrigin, sourcePlugin, sourceDevice, sharedAuthorName } = message
  const { sharedAuthorMemberId: memberId } = message
  // Handed to the session and plugin labels, which look there first for their ids.
  const { agentMeta } = message.source
  return (
    <>
      {isUser && sharedAuthorName ? (
        <SourceLabelWithId
          accessibilityLabel={t('message.renderer.sharedAuthor', { name: sharedAuthorName })}
          align={align}
          idText={memberId ? t('message.renderer.sourceMemberId', { id: memberId }) : undefined}
          label={sharedAuthorName}
          testID="message.sharedAuthor"
        />
      ) : null}
      {!isUser && sourceGroup ? (
        <SourceLabelWithId
          align="agent"
          idText={sourceGroup.groupId ? t('message.renderer.sourceGroupId', { id: sourceGroup.groupId }) : undefined}
          label={t(`message.renderer.${sourceGroup.name ? 'groupSentNamed' : 'groupSent'}`, { name: sourceGroup.name })}
          testID="message.groupSource"
        />
      ) : null}
      {automationOrigin ? <AutomationOriginLabel align={align} origin={automationOrigin} /> : null}
      {isUser && sessionOrigin && !sourcePlugin ? (
        <SessionOriginLabel
          align={align}
          origin={sessionOrigin}
          onOpen={actions.onOpenOriginSession}
          sourceMeta={agentMeta}
        />
      ) : null}
      {isUser && sourcePlugin ? <SourcePluginLabel align={align} plugin={sourcePlugin} sourceMeta={agentMeta} /> : null}
      {isUser && sourceDevice && shouldShowSourceDevice(sourceDevice, actions.viewerDeviceId) ? (
        <SourceDeviceLabel align={align} device={sourceDevice} onOpen={actions.onOpenSourceDevice} />
      ) : null}
    </>
  )
}

/**
 * The two stacks differ only in the side they hold to: user labels sit at the end, agent labels at
 * the start. The ids reuse the label style without the one-line limit, so they can wrap.
 */
const createStyles = (colors: Palette) =>
  ({
    stack: { alignItems: 'flex-start' },
    userStack: { alignItems: 'flex-end' },
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs, maxWidth: '100%' },
    label: { ...textStyles.caption, flexShrink: 1, color: colors.textTertiary },
  }) as const
