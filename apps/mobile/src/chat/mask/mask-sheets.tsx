/*
 * Shows the user's mask in a group as a status row, a sheet of missed mentions and a settings
 * sheet. All three draw from one PersonalMask, which carries the fields of the view and, under its
 * own `mask`, the object with the methods. The sheets keep no copy of that data: they call
 * markRead, load or act, and the changed view draws them again. The chosen companion decides much
 * of what appears: without one the status row is gone and the settings sheet leaves out its
 * switch.
 */
import { ChevronDown, ChevronUp } from 'lucide-react-native'
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Chevron } from '@/ui/buttons/chevron'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { Touchable } from '@/ui/buttons/touchable'
import {
  ContextSheetFooterButton,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { Text } from '@/ui/text/text'
import { BOT_GROUP_ROW_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import { GroupMaskAvatar, maskIdentity } from './mask-avatar'
import { type MissedMention, standIn } from './mask-records'
import type { PersonalMask } from './use-group-personal-mask'

/** Says that somebody answers for the user, and leads to what they missed. */
export function GroupMaskStatus({ mask, onPress }: { mask: PersonalMask; onPress: () => void }) {
  // The hooks stand before the early return because React needs the same hooks in the same order
  // at each render.
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { state, mentions } = mask
  // Null while there is no state, undefined when the chosen id matches none of the companions;
  // both hide the row.
  const companion = state && standIn(state)
  // Nobody answers, and there is nothing to catch up with.
  if (!state || !companion || (state.status === 'off' && mentions.length === 0)) return null
  // The status is part of the translation key. It can be 'off' here as long as mentions are left,
  // so the row stays until they have been read.
  const text = t(`groupChat.mask.status.${state.status}`, { name: companion.name })
  return (
    <Touchable
      accessibilityLabel={`${t('groupChat.mask.title')} · ${text}`}
      onPress={onPress}
      style={styles.status}
      testID="botGroup.mask.status"
    >
      <GroupMaskAvatar self={maskIdentity(state.self)} companion={companion} />
      <Text numberOfLines={1} style={styles.statusText}>
        {text}
      </Text>
      {mentions.length > 0 ? <Text style={styles.count}>{mentions.length}</Text> : null}
      <Chevron direction="right" />
    </Touchable>
  )
}

interface CatchupProps {
  mask: PersonalMask
  visible: boolean
  onClose(): void
  onLocate(mention: MissedMention): void
}

/** The messages that mentioned the user, each with what their companion answered. */
export function GroupMaskCatchupSheet({ mask, visible, onClose, onLocate }: CatchupProps) {
  const { t } = useTranslation()
  const text = (key: string) => t(`groupChat.mask.catchup.${key}`)
  // One id for the whole list, so opening an answer closes the one that was open. An id whose
  // mention has gone matches no row and needs no clearing.
  const [openId, setOpenId] = useState<string | null>(null)
  // The button in the footer marks exactly the mentions drawn at that moment; one that arrives
  // later is not among them. Retry runs a whole load, which also sends the read ids that have not
  // reached the host yet.
  const { mentions, saving, error } = mask
  return (
    <CompanionSheet
      visible={visible}
      title={text('title')}
      onClose={onClose}
      footer={
        mentions.length > 0 ? (
          <ContextSheetFooterButton
            label={text('markAll')}
            disabled={saving}
            onPress={() => void mask.mask.markRead(mentions.map(({ messageId }) => messageId))}
            testID="botGroup.mask.markAll"
          />
        ) : undefined
      }
      testID="botGroup.mask.catchup"
    >
      {mentions.length === 0 ? <ContextSheetNote text={text('empty')} /> : null}
      <ContextSheetGroup>
        {mentions.map((mention) => (
          <MentionRow
            key={mention.messageId}
            mention={mention}
            isOpen={openId === mention.messageId}
            onToggle={() => setOpenId((id) => (id === mention.messageId ? null : mention.messageId))}
            onLocate={() => onLocate(mention)}
          />
        ))}
      </ContextSheetGroup>
      {error ? (
        <MainWindowActionButton
          action={{ label: t('groupChat.settings.retry'), onPress: () => void mask.mask.load() }}
          density="compact"
        />
      ) : null}
    </CompanionSheet>
  )
}

/**
 * Whether a row is open is kept by the sheet, since opening one has to close another.
 */
interface RowProps {
  mention: MissedMention
  isOpen: boolean
  onToggle(): void
  onLocate(): void
}

/**
 * A row has two targets: the upper one shows or hides the answer and exists only if there is a
 * reply, the message itself leads to its place in the chat.
 */
function MentionRow({ mention, isOpen, onToggle, onLocate }: RowProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // A reply may come without a companion, when its record had no usable id; its text is then shown
  // without a face.
  const { authorName, text, reply } = mention
  const Arrow = isOpen ? ChevronUp : ChevronDown
  return (
    <View style={{ paddingVertical: spacing.md, gap: spacing.xs }}>
      <View style={styles.line}>
        <Text numberOfLines={1} style={styles.name}>
          {authorName}
        </Text>
        {reply ? (
          <Touchable accessibilityState={{ expanded: isOpen }} hitSlop={12} onPress={onToggle} style={styles.line}>
            <Text style={styles.note}>{t('groupChat.mask.catchup.answered')}</Text>
            <Arrow size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          </Touchable>
        ) : null}
      </View>
      <Touchable
        hitSlop={{ top: 8, bottom: 12 }}
        onPress={onLocate}
        style={styles.line}
        testID={`botGroup.mask.mention.${mention.messageId}`}
      >
        <Text numberOfLines={3} style={styles.text}>
          {text}
        </Text>
        <Chevron direction="right" />
      </Touchable>
      {reply && isOpen ? (
        <View style={[styles.line, { alignItems: 'flex-start' }]}>
          {reply.companion ? <BotGroupAvatar identity={maskIdentity(reply.companion)} size={20} /> : null}
          <Text style={styles.reply}>{reply.text}</Text>
        </View>
      ) : null}
    </View>
  )
}

interface SettingsProps {
  mask: PersonalMask
  visible: boolean
  onClose(): void
}
/**
 * The values that `settings.access` can be given here, in the order of the rows. Each is also the
 * last part of its label's translation key, so a new value needs a translation too.
 */
const ACCESS = ['chat', 'tools']

/** Which companion answers for the user, and how far it may go. */
export function GroupMaskSettingsSheet({ mask, visible, onClose }: SettingsProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const { state, saving, error } = mask
  // `act` is a method on the prototype and uses `this`, so once taken off the object it has to be
  // called with `act.call(mask.mask, …)`. Called plainly it would fail.
  const { act } = mask.mask
  const text = (key: string, values?: object) => t(`groupChat.mask.${key}`, { ...values })
  // The empty object only serves the time before there is a state. The rows that save are drawn
  // from the state, so a save does not start from this fallback.
  const settings = state?.settings ?? {}
  // The full settings are sent with the change laid over them, so that keys unknown to this app
  // survive. From companionId 'fern' and access 'chat', a change of access to 'tools' sends 'fern'
  // and 'tools'. Failures don't reject: act turns them into the view's error flag.
  const save = (change: object) => void act.call(mask.mask, { type: 'save', settings: { ...settings, ...change } })
  // Undefined when the chosen companion is no longer on the list. No row is marked then, and
  // picking one saves a new companionId, which brings the switch back once the host's answer holds
  // it.
  const chosen = state ? standIn(state) : undefined
  // Both statuses turn the row below the switch into 'resume'; with others it offers
  // 'participate'. The row itself appears only while the mask is enabled.
  const isPaused = state?.status === 'paused' || state?.status === 'waiting'
  // Pressing a companion or access level that is already chosen saves nothing. An empty list is
  // put down to missing teammates only without an error, because after a failed load it proves
  // nothing; the error note stands there instead.
  return (
    <CompanionSheet visible={visible} title={text('title')} onClose={onClose} testID="botGroup.mask.settings">
      {state && chosen ? (
        <ContextSheetGroup footer={text(`status.${state.status}`, { name: chosen.name })}>
          <ContextSheetRow
            label={text('answersForMe')}
            trailing={
              <NativeSwitch
                accessibilityLabel={text('answersForMe')}
                disabled={saving}
                onValueChange={(enabled) => save({ enabled })}
                seedColor={colors.inputCaret}
                testID="botGroup.mask.enabled"
                value={settings.enabled === true}
              />
            }
          />
          {settings.enabled === true ? (
            <ContextSheetRow
              busy={saving}
              label={text(isPaused ? 'resume' : 'participate')}
              onPress={() => void act.call(mask.mask, { type: isPaused ? 'resume' : 'participate' })}
              testID="botGroup.mask.pause"
            />
          ) : null}
        </ContextSheetGroup>
      ) : null}
      <ContextSheetGroup label={text('who')}>
        {state?.companions.map((companion) => (
          <ContextSheetRow
            key={companion.id}
            disabled={saving}
            icon={<BotGroupAvatar identity={maskIdentity(companion)} size={BOT_GROUP_ROW_AVATAR_SIZE} />}
            label={companion.name}
            onPress={() => companion.id !== chosen?.id && save({ companionId: companion.id })}
            chosen={companion.id === chosen?.id}
          />
        ))}
      </ContextSheetGroup>
      {state?.companions.length || error ? null : <ContextSheetNote text={t('groupChat.groupSettings.noTeammates')} />}
      {state?.toolAccessSupported ? (
        <ContextSheetGroup label={t('groupChat.groupSettings.accessMenu')}>
          {ACCESS.map((access) => (
            <ContextSheetRow
              key={access}
              disabled={saving}
              label={t(`groupChat.groupSettings.access.${access}`)}
              onPress={() => access !== settings.access && save({ access })}
              chosen={access === settings.access}
            />
          ))}
        </ContextSheetGroup>
      ) : null}
      {error ? <ContextSheetNote text={t('groupChat.groupSettings.saveFailed')} tone="error" /> : null}
    </CompanionSheet>
  )
}

/**
 * `as const` keeps values such as 'row' as literal types, which style types ask for. The texts
 * with `flex: 1` take the room their neighbours leave, so a long one is cut or wrapped and the
 * count or chevron stays in the row.
 */
const createStyles = (colors: Palette) =>
  ({
    status: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 44 },
    statusText: { ...textStyles.footnote, flex: 1, color: colors.textSecondary },
    count: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    name: { ...textStyles.bodySmall, flex: 1, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    note: { ...textStyles.footnote, color: colors.textSecondary },
    text: { ...textStyles.body, flex: 1, color: colors.textPrimary },
    reply: { ...textStyles.bodySmall, flex: 1, color: colors.textSecondary },
  }) as const
