/*
 * Lays out copy, reply and an overflow menu under one message. What the message allows is settled
 * by the caller: a missing onCopy or a missing 'add-to-chat' action simply leaves that button out.
 * The reply is lifted out of the list of actions and the rest goes into the menu, and both report
 * the chosen id through onAction.
 */
import { Check, Copy, Ellipsis, type LucideIcon, Reply } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'

interface ActionsProps {
  /** They stand under a message of the user's. */
  user: boolean
  /**
   * Changes the icon and the label only; the button can be pressed again.
   */
  copied: boolean
  /**
   * Holds back the copy button alone, whereas disabled holds back all three.
   */
  copying: boolean
  disabled: boolean
  onCopy?(): void
  /** "add-to-chat" is the reply. */
  actions: readonly PullDownMenuAction[]
  onAction(id: string): void
}

/**
 * This is the side of each round button, and companionMessageParts passes the same number on as
 * buttonsHeight, so the two cannot drift apart.
 */
export const COMPANION_MESSAGE_ACTIONS_HEIGHT = 44
/**
 * The glyph is centred in a wider button, and half the difference becomes a negative margin: a
 * glyph of 20 in a button of 44 would give (20 - 44) / 2 = -12, which pulls the row outwards by
 * the empty rim.
 */
const GLYPH = iconSize.glyph
/** The outer glyph, not its button, stands at the bubble's edge. */
const BEYOND = (GLYPH - COMPANION_MESSAGE_ACTIONS_HEIGHT) / 2

/** What can be done with a message of a talk: copy it, answer it, and the rest. */
export function CompanionMessageActions(props: ActionsProps) {
  const { user, copied, copying, disabled, onCopy, actions, onAction } = props
  const { t } = useTranslation()
  // If there is no such action this is undefined, and the filter for the menu below then keeps
  // every entry.
  const reply = actions.find(({ id }) => id === 'add-to-chat')
  const more = t('message.renderer.moreActions')
  return (
    <View
      style={{ flexDirection: 'row', alignSelf: user ? 'flex-end' : 'flex-start', marginHorizontal: BEYOND }}
      testID="companion.messageActions"
    >
      {onCopy ? (
        <RoundButton
          icon={copied ? Check : Copy}
          label={t(`message.renderer.${copied ? 'copyStateCopied' : 'copyStateCopy'}`)}
          disabled={disabled || copying}
          onPress={onCopy}
          testID="message.copyButton"
        />
      ) : null}
      {reply ? (
        <RoundButton
          icon={Reply}
          label={t('message.renderer.reply')}
          disabled={disabled || reply.disabled}
          onPress={() => onAction(reply.id)}
          testID="companion.messageReply"
        />
      ) : null}
      <NativePullDownMenu
        accessibilityLabel={more}
        actions={actions.filter((action) => action !== reply)}
        disabled={disabled}
        onAction={onAction}
        testID="companion.messageMore"
      >
        <RoundButton icon={Ellipsis} label={more} disabled={disabled} />
      </NativePullDownMenu>
    </View>
  )
}

interface ButtonProps {
  icon: LucideIcon
  label: string
  disabled?: boolean
  onPress?(): void
  testID?: string
}

/**
 * Whatever is not icon or label goes straight to the Touchable. The button inside the pull-down
 * menu comes without onPress, as the menu around it holds the handler.
 */
function RoundButton({ icon: Icon, label, ...press }: ButtonProps) {
  const { colors } = useTheme()
  return (
    <Touchable
      {...press}
      accessibilityLabel={label}
      pressedStyle={{ backgroundColor: colors.surfaceChip }}
      style={{
        ...{ width: COMPANION_MESSAGE_ACTIONS_HEIGHT, height: COMPANION_MESSAGE_ACTIONS_HEIGHT },
        ...{ alignItems: 'center', justifyContent: 'center', borderRadius: radius.pill },
      }}
    >
      <Icon size={GLYPH} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
    </Touchable>
  )
}
