/*
 * Draws an agent's plan as a foldable panel with one row per step. The panel's title, chevron and
 * first fold state come from a summary of the steps, while row sizes come from a layout built for
 * the screen width and the number of steps. Each row reduces its step's status to a presentation,
 * which picks the icon and the emphasis of the text.
 */
import { Circle, CircleCheck, CircleDashed, ListTodo } from 'lucide-react-native'
import { useMemo } from 'react'
import { View } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import type { MessageRenderItem, PlanTodo } from '../../conversation/items/render-items'
import { summarizeTodoCardPresentation, todoStatusPresentation } from '../../presentation/work/panel-headers'
import { buildMessageHierarchyLayout, type MessageHierarchyLayout } from '../view-layouts'
import { FoldablePanel } from './foldable-panel'

interface TodoCardProps {
  /** The step in progress turns. */
  animated: boolean
  item: Extract<MessageRenderItem, { type: 'todo' }>
  screenWidth: number
}

/** The agent's plan. */
export function TodoCard({ animated, item, screenWidth }: TodoCardProps) {
  const { colors } = useTheme()
  const { todos } = item
  // The summary is worked out again only when the list itself is replaced; steps changed in place
  // would leave the header as it was.
  const { header } = useMemo(() => summarizeTodoCardPresentation({ todos }), [todos])
  // Only the count matters to the layout, so a step that changes status keeps the same layout
  // object.
  const layout = useMemo(
    () => buildMessageHierarchyLayout({ screenWidth, summaryCount: todos.length }),
    [screenWidth, todos.length],
  )
  // The steps carry no id, so their keys are made from the content. A step whose wording changes
  // can therefore be mounted as a new row, while a change of status alone keeps its key.
  return (
    <FoldablePanel
      defaultExpanded={header.defaultExpanded}
      title={header.title}
      layout={layout}
      variant="card"
      chevronPosition={header.chevronPosition}
      chevronSize={header.chevronSize}
      leadingIcon={<ListTodo size={header.iconSize} strokeWidth={iconStroke.regular} color={colors.textPrimary} />}
    >
      <View style={{ gap: layout.stackSmallGap }}>
        {withKeys(todos, ({ content }) => content).map(({ key, item: todo }) => (
          <TodoRow key={key} animated={animated} layout={layout} todo={todo} />
        ))}
      </View>
    </FoldablePanel>
  )
}

interface TodoRowProps {
  animated: boolean
  layout: MessageHierarchyLayout
  todo: PlanTodo
}

function TodoRow({ animated, layout, todo }: TodoRowProps) {
  const styles = useThemedStyles(createStyles)
  // Both the icon and the text style go by this derived status, not by the raw one, so they agree
  // with each other.
  const { status } = todoStatusPresentation(todo.status)
  // The mark has a fixed width, so the texts stay aligned whichever icon is shown. Text is cut
  // after two lines.
  return (
    <View style={[styles.row, { gap: layout.todoRowGap, minHeight: layout.todoRowMinHeight }]} testID="message.todoRow">
      <View style={[styles.mark, { width: layout.todoMarkWidth }]}>
        <TodoStatusIcon animated={animated} status={status} />
      </View>
      <Text numberOfLines={2} style={[styles.text, status === 'in_progress' && styles.active]}>
        {todo.content}
      </Text>
    </View>
  )
}

function TodoStatusIcon({ animated, status }: { animated: boolean; status: string }) {
  const { colors } = useTheme()
  const look = { size: iconSize.lg, strokeWidth: iconStroke.thin }
  if (status === 'completed') return <CircleCheck {...look} color={colors.textPrimary} />
  // Any status that is neither completed nor in progress, even one unknown here, gets the empty
  // circle.
  if (status !== 'in_progress') return <Circle {...look} color={colors.textTertiary} />
  // Without animation a dashed circle stands in for the spinner, so the current step still differs
  // from the open ones.
  return animated ? (
    <Spinner size={iconSize.lg} color={colors.textPrimary} />
  ) : (
    <CircleDashed {...look} color={colors.textPrimary} />
  )
}

const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', alignItems: 'center' },
    mark: { alignItems: 'center' },
    text: { ...textStyles.bodySmall, flex: 1, color: colors.textSecondary },
    active: { color: colors.textPrimary, fontWeight: fontWeight.medium },
  }) as const
