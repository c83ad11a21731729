/*
 * Draws the square icon buttons that stand by a message: copy, the controls that change the
 * conversation, more and share. Each exported button picks a translated label and an icon, then
 * hands them with its caller's sizes and press handler to SquareButton, which builds the touch
 * target, while Glyph draws the icon in the theme's colours. The buttons keep no state of their
 * own. The copy button is told its CopyState from outside, and that one value decides its label,
 * icon, spinner and whether it can be pressed.
 */
import {
  Check,
  CircleAlert,
  Copy,
  Ellipsis,
  type LucideIcon,
  Pencil,
  Share,
  Split,
  Trash2,
  Undo2,
} from 'lucide-react-native'
import { memo, type ReactNode } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconStroke } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import type { CopyState } from './message-copy'

interface SquareButtonProps {
  buttonSize: number
  iconSize: number
  disabled?: boolean
  onPress?: () => void
}
interface FaceProps extends SquareButtonProps {
  label: string
  busy?: boolean
  testID: string
  children: ReactNode
}

const FINGER = 44

/** Small and quiet, with room for a finger around it. */
function SquareButton({ buttonSize, iconSize, label, busy = false, children, ...press }: FaceProps) {
  // hitSlop counts per side, so half of what is missing goes on each: a 28 point button gets (44 -
  // 28) / 2 = 8 all round. From 44 up the sum would be zero or negative, and Math.max holds it at
  // 0.
  return (
    <Touchable
      {...press}
      accessibilityLabel={label}
      accessibilityState={{ busy }}
      hitSlop={Math.max(0, (FINGER - buttonSize) / 2)}
      style={{ width: buttonSize, height: buttonSize, alignItems: 'center', justifyContent: 'center' }}
    >
      {busy ? <Spinner size={iconSize} /> : children}
    </Touchable>
  )
}

function Glyph({ icon: Icon, size, color }: { icon: LucideIcon; size: number; color?: string }) {
  const { colors } = useTheme()
  return <Icon size={size} strokeWidth={iconStroke.regular} color={color ?? colors.textSecondary} />
}

/**
 * The first item is the end of a key under message.renderer. The Record type makes a new CopyState
 * fail to compile until it has a row here.
 */
const COPY: Record<CopyState, [label: string, icon: LucideIcon]> = {
  idle: ['copyStateCopy', Copy],
  copying: ['copyStateCopying', Copy],
  copied: ['copyStateCopied', Check],
  failed: ['copyStateFailed', CircleAlert],
}

/**
 * Leaves out disabled, since CopyButton works that out from the state.
 */
interface CopyButtonProps extends Omit<SquareButtonProps, 'disabled'> {
  state: CopyState
  /** What is copied, when it is not the message. */
  idleLabel?: string
  color?: string
  testID: string
}

/** Drawn again when its state changes, not with every piece of the text. */
export const CopyButton = memo(function CopyButton({ state, idleLabel, color, ...button }: CopyButtonProps) {
  // The memo compares props shallowly, so it only helps while the caller passes the same onPress;
  // the function from useCopyText qualifies, as its useCallback has no dependencies.
  const { colors } = useTheme()
  const { t } = useTranslation()
  const [label, icon] = COPY[state]
  return (
    <SquareButton
      {...button}
      busy={state === 'copying'}
      disabled={state === 'copying'}
      label={state === 'idle' && idleLabel ? idleLabel : t(`message.renderer.${label}`)}
    >
      <Glyph icon={icon} size={button.iconSize} color={state === 'failed' ? colors.statusError : color} />
    </SquareButton>
  )
})

/**
 * The satisfies check tests the shape of the pairs but keeps the literal keys, from which the type
 * of id is taken.
 */
const CONTROLS = {
  edit: ['controlEdit', Pencil],
  rewind: ['controlRewind', Undo2],
  delete: ['controlDelete', Trash2],
  fork: ['controlFork', Split],
} as const satisfies Record<string, [string, LucideIcon]>

interface MessageControlButtonProps extends SquareButtonProps {
  id: keyof typeof CONTROLS
  busy?: boolean
}

/** Something that changes the conversation at this message. */
export function MessageControlButton({ id, ...button }: MessageControlButtonProps) {
  const { t } = useTranslation()
  const [label, icon] = CONTROLS[id]
  return (
    <SquareButton {...button} label={t(`message.renderer.${label}`)} testID={`message.${id}Button`}>
      <Glyph icon={icon} size={button.iconSize} />
    </SquareButton>
  )
}

export function MessageMoreButton(props: SquareButtonProps) {
  const { t } = useTranslation()
  return (
    <SquareButton {...props} label={t('message.renderer.moreActions')} testID="message.moreButton">
      <Glyph icon={Ellipsis} size={props.iconSize} />
    </SquareButton>
  )
}

export function MessageShareButton(props: SquareButtonProps) {
  const { t } = useTranslation()
  return (
    <SquareButton {...props} label={t('session.shareImage.shareMessage')} testID="message.shareButton">
      <Glyph icon={Share} size={props.iconSize} />
    </SquareButton>
  )
}
