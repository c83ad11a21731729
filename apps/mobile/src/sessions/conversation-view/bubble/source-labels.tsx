import { Monitor, Plug, Send, Smartphone, Timer } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text'
import { Touchable } from '@/ui/touchable'
import type { NormalizedMessage } from '../../conversation/normalized-message'
import { parseSourceSessionTarget, shouldShowSourceDevice } from '../../presentation/message-source'
import {
  automationOriginLabel,
  sessionOriginLabel,
  sourceDeviceLabel,
  sourceIdText,
  sourcePluginLabel,
} from '../../presentation/message-source-labels'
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
  onPress?: () => void
  openHint?: string
  testID?: string
}

/** Where a message came from. */
export function SourceLabelWithId(props: SourceLabelWithIdProps) {
  const { align, icon, label, idText, onPress, openHint, testID } = props
  const styles = useThemedStyles(createStyles)
  const [showsId, setShowsId] = useState(false)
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

interface MessageSourceLabelsProps {
  message: NormalizedMessage
  align: Align
  actions: MessageRowActions
}

/** The labels above a message, in their order. */
export function MessageSourceLabels({ message, align, actions }: MessageSourceLabelsProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const devices = useRemoteDeviceIdentity()
  const isUser = message.kind === 'user'
  const { sourceGroup, automationOrigin, sessionOrigin, sourcePlugin, sourceDevice, sharedAuthorName } = message
  const look = { size: iconSize.xs, strokeWidth: iconStroke.thin, color: colors.textTertiary }
  const idLine = (key: string, id: string | undefined) => (id ? t(`message.renderer.${key}`, { id }) : undefined)
  const sender = sessionOrigin?.senderSessionId
  return (
    <>
      {isUser && sharedAuthorName ? (
        <SourceLabelWithId
          accessibilityLabel={t('message.renderer.sharedAuthor', { name: sharedAuthorName })}
          align={align}
          idText={idLine('sourceMemberId', message.sharedAuthorMemberId)}
          label={sharedAuthorName}
          testID="message.sharedAuthor"
        />
      ) : null}
      {!isUser && sourceGroup ? (
        <SourceLabelWithId
          align="agent"
          idText={idLine('sourceGroupId', sourceGroup.groupId)}
          label={t(`message.renderer.${sourceGroup.name ? 'groupSentNamed' : 'groupSent'}`, { name: sourceGroup.name })}
          testID="message.groupSource"
        />
      ) : null}
      {automationOrigin ? (
        <SourceLabelWithId
          align={align}
          icon={<Timer {...look} />}
          idText={idLine('sourceAutomationId', automationOrigin.scheduleId)}
          label={automationOriginLabel(automationOrigin)}
          testID="message.automationOrigin"
        />
      ) : null}
      {isUser && sessionOrigin && !sourcePlugin ? (
        <SourceLabelWithId
          align={align}
          icon={<Send {...look} />}
          idText={sourceIdText(message.source.agentMeta) ?? idLine('sourceSessionId', sender)}
          label={sessionOriginLabel(sessionOrigin)}
          onPress={
            sender && actions.onOpenOriginSession && parseSourceSessionTarget(sender)
              ? () => actions.onOpenOriginSession?.(sender)
              : undefined
          }
          openHint={t('message.renderer.openSessionOrigin')}
          testID="message.sessionOrigin"
        />
      ) : null}
      {isUser && sourcePlugin ? (
        <SourceLabelWithId
          align={align}
          icon={<Plug {...look} />}
          idText={sourceIdText(message.source.agentMeta) ?? idLine('sourcePluginId', sourcePlugin.pluginId)}
          label={sourcePluginLabel(sourcePlugin)}
          testID="message.sourcePlugin"
        />
      ) : null}
      {isUser && sourceDevice && shouldShowSourceDevice(sourceDevice, actions.viewerDeviceId) ? (
        <SourceLabelWithId
          align={align}
          icon={sourceDevice.platform === 'mobile' ? <Smartphone {...look} /> : <Monitor {...look} />}
          idText={idLine('sourceDeviceId', sourceDevice.deviceId)}
          label={sourceDeviceLabel(sourceDevice, devices)}
          onPress={actions.onOpenSourceDevice ? () => actions.onOpenSourceDevice?.(sourceDevice.deviceId) : undefined}
          openHint={t('message.renderer.openSourceDeviceHint', { id: sourceDevice.deviceId })}
          testID="message.sourceDevice"
        />
      ) : null}
    </>
  )
}

const createStyles = (colors: Palette) =>
  ({
    stack: { alignItems: 'flex-start' },
    userStack: { alignItems: 'flex-end' },
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs, maxWidth: '100%' },
    label: { ...textStyles.caption, flexShrink: 1, color: colors.textTertiary },
  }) as const
