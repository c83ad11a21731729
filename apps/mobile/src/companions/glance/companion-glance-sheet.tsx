/*
 * Puts together the sheet about one companion: its picture and name, the computers it lives on,
 * and its recent work. Whatever leads elsewhere goes through `closeThen`, and `runChosen` is
 * called once the sheet reports that it has closed, so the parent's callback isn't called straight
 * from the press. The keys of the two parts decide when their own state starts afresh.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import type { UnknownRecord } from '@/lib/read-record'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { useTheme } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { useCloseFirst } from '@/ui/sheets/use-close-first'
import { Text } from '@/ui/text/text'
import { Activity } from './glance-activity'
import { Computers } from './glance-computers'

export interface CompanionGlanceSheetProps {
  visible: boolean
  onClose(): void
  name: string
  avatar?: UnknownRecord
  botId: string
  /** The computer where the companion lives. */
  deviceId: string
  deviceName: string
  /** Its conversation beside which the sheet opens; may be empty. */
  sessionId: string
  online: boolean
  /** The companion can move to another computer. */
  cloudHome: boolean
  /**
   * Takes the computer too, because a task may be on another one than the companion's `deviceId`.
   */
  onOpenTask(sessionId: string, deviceId: string): void
  /** The default companion on another computer. */
  onOpenZephyn(row: RemoteCollectionRow): void
  onSwitchHome(): void
}

/** Where a companion lives and what it has been doing lately. */
export function CompanionGlanceSheet(props: CompanionGlanceSheetProps) {
  const { visible, onClose, name, avatar, botId, deviceId, deviceName, sessionId, online, cloudHome } = props
  const { colors } = useTheme()
  const { accountGeneration } = useAuth()
  // Part of the key of `Computers`: counting up after each closing mounts it anew, so its list is
  // folded when the sheet opens next. Counting only then keeps the list from folding in view.
  const [closings, setClosings] = useState(0)
  const { closeThen, runChosen } = useCloseFirst(visible, onClose)
  // `Activity` is mounted only while the sheet is visible, which ends its repeated reading with
  // it. Its key names account, computer and companion, so answers gathered for one are never shown
  // for another.
  return (
    <CompanionSheet
      visible={visible}
      title=""
      onClose={onClose}
      onClosed={() => {
        setClosings((count) => count + 1)
        runChosen()
      }}
      testID="companion.glance"
    >
      <View style={{ alignItems: 'center', gap: spacing.sm, paddingTop: spacing.sm }}>
        <RemoteCompanionAvatar framed {...{ avatar, name, deviceId, online }} size={56} />
        <Text
          numberOfLines={1}
          style={{ ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary }}
        >
          {name}
        </Text>
      </View>
      <Computers
        key={`${deviceId}:${closings}`}
        {...{ botId, deviceId, deviceName, online, cloudHome }}
        onOpenZephyn={(row) => closeThen(() => props.onOpenZephyn(row))}
        onSwitchHome={() => closeThen(props.onSwitchHome)}
      />
      {visible ? (
        <Activity
          key={`${accountGeneration}:${deviceId}:${botId}`}
          {...{ botId, deviceId, sessionId, online }}
          onOpenTask={(task, host) => closeThen(() => props.onOpenTask(task, host))}
        />
      ) : null}
    </CompanionSheet>
  )
}
