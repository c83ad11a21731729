/*
 * Builds the row of small buttons under a message: copying, quoting, and a menu with the time and
 * further actions. An action needs its handler from the parent to appear, while the connection,
 * the read-only state and an earlier sharing decide whether it is enabled and how it is worded. A
 * choice in the menu comes back as an option id, which is then matched to a handler.
 */
import { Check, Copy, Ellipsis, type LucideIcon, Reply } from 'lucide-react-native'
import { View } from 'react-native'
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import { useCopyText } from '@/sessions/conversation-view/bubble/message-copy'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { BotGroupMenu, type BotGroupMenuOption } from '../menu/bot-group-menu'

interface ActionsProps {
  message: BotGroupMessage
  align?: 'left' | 'right'
  /**
   * Matters for sharing alone; the other actions aren't disabled without a connection.
   */
  online: boolean
  /**
   * Disables quoting and takes sharing out of the menu; copying, the thread and the picture stay.
   */
  readOnly?: boolean
  /** The copy of this reply in the talk of the whole group. */
  shared?: { messageId?: string; bySelf: boolean }
  onQuote?: () => void
  onThread?: () => void
  onShare?: () => void
  onReveal?: () => void
  /** Begins to tick messages for a picture. */
  onSelect?: () => void
}

/**
 * Edge of the button's layout box. A hitSlop of (44 - 28) / 2 = 8 on each side brings the touch
 * area to 44.
 */
const BUTTON = 28

/** What can be done with a message, small and quiet below it. */
export function BotGroupMessageActions(props: ActionsProps) {
  const {
    message,
    align = 'left',
    online,
    readOnly = false,
    shared,
    onQuote,
    onThread,
    onShare,
    onReveal,
    onSelect,
  } = props
  const { t, language } = useTranslation()
  const { id, threadShare } = message
  // Where the message shows a reply of a thread, only that reply counts. Until it is available the
  // text is empty, which disables the copy button instead of copying the content of the outer
  // message.
  const text = threadShare ? (threadShare.status === 'available' ? (threadShare.content ?? '') : '') : message.content
  const [copyState, copy] = useCopyText(text)
  const testID = `botGroup.thread.context.${id}`
  const copyLabel = {
    idle: t('groupChat.thread.copy'),
    copying: t('message.renderer.copyStateCopying'),
    copied: t('message.renderer.copyStateCopied'),
    failed: t('message.renderer.copyStateFailed'),
  }[copyState]
  const time = new Date(message.createdAt)
  // Once the user has shared the reply, the share entry turns into showing the copy in the group:
  // that needs the copy's messageId but no connection. A reply shared by somebody else can still
  // be shared. onShare is what makes the entry appear in both forms.
  const options: BotGroupMenuOption[] = [
    ...(onThread ? [{ id: 'thread', title: t(`groupChat.thread.${message.replyCount ? 'open' : 'create'}`) }] : []),
    ...(onShare && !readOnly
      ? [
          {
            id: 'share',
            title: t(`groupChat.thread.${shared?.bySelf ? 'showInGroup' : 'shareToGroup'}`),
            disabled: shared?.bySelf ? !shared.messageId : !online,
          },
        ]
      : []),
    ...(onSelect ? [{ id: 'picture', title: t('session.shareImage.title') }] : []),
  ]
  // The ids have to match those in the options. Sharing repeats the bySelf test that chose the
  // title, so wording and action agree. The timestamp needs no branch, as its option is disabled.
  const choose = (choice: string) => {
    if (choice === 'thread') onThread?.()
    else if (choice === 'share') (shared?.bySelf ? onReveal : onShare)?.()
    else if (choice === 'picture') onSelect?.()
  }
  // The horizontal margin is minus the space between icon and button edge, so that the icon lines
  // up with the message and not its larger box; an icon of 16 would give (16 - 28) / 2 = -6.
  return (
    <View
      style={{
        ...{ flexDirection: 'row', gap: spacing.xs, marginHorizontal: (iconSize.sm - BUTTON) / 2 },
        alignSelf: align === 'right' ? 'flex-end' : 'flex-start',
      }}
      testID={`botGroup.messageActions.${id}`}
    >
      <ActionButton
        icon={copyState === 'copied' ? Check : Copy}
        label={copyLabel}
        disabled={!text || copyState === 'copying'}
        onPress={copy}
        testID={`${testID}.action.copy`}
      />
      {onQuote ? (
        <ActionButton
          icon={Reply}
          label={t('message.renderer.reply')}
          disabled={readOnly}
          onPress={onQuote}
          testID={`${testID}.action.quote`}
        />
      ) : null}
      <BotGroupMenu
        title={t('groupChat.thread.actions')}
        accessibilityLabel={t('message.renderer.moreActions')}
        sections={[
          {
            id: 'time',
            options: [
              {
                id: 'timestamp',
                title: time.toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' }),
                disabled: true,
              },
            ],
          },
          { id: 'message', options },
        ]}
        onSelect={choose}
        testID={testID}
      >
        {(open) => (
          <ActionButton
            icon={Ellipsis}
            label={t('message.renderer.moreActions')}
            onPress={open}
            testID={`botGroup.thread.more.${id}`}
          />
        )}
      </BotGroupMenu>
    </View>
  )
}

interface ButtonProps {
  icon: LucideIcon
  label: string
  disabled?: boolean
  onPress?: () => void
  testID: string
}

/**
 * The label isn't drawn, only read out. With the polite live region, a label that changes after a
 * press, as in copying, can be announced without interrupting other speech.
 */
function ActionButton({ icon: Icon, label, disabled, onPress, testID }: ButtonProps) {
  const { colors } = useTheme()
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityLiveRegion="polite"
      disabled={disabled}
      hitSlop={(44 - BUTTON) / 2}
      onPress={onPress}
      style={{ width: BUTTON, height: BUTTON, alignItems: 'center', justifyContent: 'center' }}
      testID={testID}
    >
      <Icon size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
    </Touchable>
  )
}
