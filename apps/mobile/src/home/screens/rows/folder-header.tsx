/*
 * Draws the header of a foldable group: a chevron, the icon of its kind, the title, the count and
 * any marks the caller adds. The caller owns the folded state; a press only reports through
 * onToggle, and the chevron turns when the new value of collapsed comes back. An optional action
 * adds a second button at the right edge.
 */
import {
  ChevronDown,
  ChevronRight,
  Folder,
  type LucideIcon,
  MessagesSquare,
  Pin,
  UsersRound,
} from 'lucide-react-native'
import type { ReactNode } from 'react'
import { Pressable, View } from 'react-native'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { mobileInteractionStyles } from '@/ui/buttons/interaction-styles'
import { Touchable } from '@/ui/buttons/touchable'
import { useDisclosurePrepare } from '@/ui/disclosure/disclosure-scope'
import { Text } from '@/ui/text/text'
import { homeListStyles } from './home-list-styles'

/**
 * The keys of this record are also the type of the kind prop, so a new kind of folder begins with
 * an entry here.
 */
const ICONS: Record<'pinned' | 'shared' | 'project' | 'zephyn-make' | 'dialogue', LucideIcon> = {
  pinned: Pin,
  shared: UsersRound,
  project: Folder,
  'zephyn-make': Folder,
  dialogue: MessagesSquare,
}

interface FolderHeaderProps {
  kind: keyof typeof ICONS
  title: string
  count: number
  collapsed: boolean
  onToggle(): void
  /** A long press carries the header away, and does not fold it in the end. */
  holds?: boolean
  /**
   * Read out in place of the title; without it the title is used, which leaves out the count.
   */
  accessibilityLabel?: string
  /** What a folded folder would hide, and where it is. */
  children?: ReactNode
  /** Stands behind the rest, and does something else than folding. */
  action?: { label: string; Icon: LucideIcon; onPress(): void; testID?: string }
  testID?: string
}

/** The quiet line above a group of tasks, which folds it. */
export function FolderHeader(props: FolderHeaderProps) {
  const { kind, title, count, collapsed, onToggle, action } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(homeListStyles)
  const prepareMove = useDisclosurePrepare()
  const Chevron = collapsed ? ChevronRight : ChevronDown
  const Icon = ICONS[kind]
  // Pressable drops the press that ends a long press as soon as it has a long press handler, even
  // an empty one. That is how holds keeps the folder from folding when a carried header is let go.
  // The move is prepared on press-in, before onToggle can change the list.
  const header = (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={props.accessibilityLabel ?? title}
      aria-expanded={!collapsed}
      onPress={onToggle}
      onLongPress={props.holds ? () => undefined : undefined}
      onPressIn={() => prepareMove(true)}
      testID={props.testID}
      style={({ pressed }) => [
        styles.projectRow,
        action && styles.projectRowWithAction,
        pressed && mobileInteractionStyles.pressed,
      ]}
    >
      <View style={styles.projectMarks}>
        <Chevron size={iconSize.sm} strokeWidth={iconStroke.medium} color={colors.textSecondary} />
        <Icon size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      </View>
      <View style={styles.projectLabel}>
        <Text numberOfLines={1} style={styles.projectTitle}>
          {title}
        </Text>
        <Text style={styles.projectCount}>{count}</Text>
      </View>
      {props.children}
    </Pressable>
  )
  // The action is a sibling laid over the header, not a child of it, so that pressing it does not
  // fold the group. The header's extra right padding keeps its content from running under it.
  if (!action) return header
  return (
    <View>
      {header}
      <Touchable
        accessibilityLabel={action.label}
        onPress={action.onPress}
        style={styles.projectAction}
        testID={action.testID}
      >
        <action.Icon size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      </Touchable>
    </View>
  )
}
