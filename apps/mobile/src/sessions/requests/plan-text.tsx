/*
 * Draws a plan as a scrollable column of Markdown sections, cut at the outline's headings. Each
 * section reports its position after layout, and the handle given to the parent scrolls to the
 * stored position of a heading.
 */
import { type ComponentRef, type Ref, useImperativeHandle, useMemo, useRef } from 'react'
import { ScrollView, useWindowDimensions, View } from 'react-native'
import { spacing } from '@/theme/tokens'
import type { PlanOutlineItem } from '../conversation/requests/plan-review-presentation'
import { MarkdownBody } from '../conversation-view/markdown/markdown-body'
import { buildMessageContentLayout } from '../message-content-layout'

export interface PlanTextHandle {
  scrollTo(heading: PlanOutlineItem): void
}
interface PlanTextProps {
  plan: string
  outline: readonly PlanOutlineItem[]
  ref: Ref<PlanTextHandle>
}

/** The plan up to its first heading, then one section from each heading to the next. */
function sectionsOf(plan: string, outline: readonly PlanOutlineItem[]): { id: string; text: string }[] {
  // Splits at both kinds of line end, so that an index here is the heading's line number minus
  // one.
  const lines = plan.split(/\r?\n/)
  const starts = [{ id: 'start', line: 1 }, ...outline.filter(({ line }) => line > 1)]
  return starts.map(({ id, line }, at) => ({
    id: at === 0 ? (outline.find((heading) => heading.line === 1)?.id ?? id) : id,
    text: lines.slice(line - 1, (starts[at + 1]?.line ?? lines.length + 1) - 1).join('\n'),
  }))
}

/** A plan to read. Where a heading stands is measured: lines wrap, and no two blocks are equally high. */
export function PlanText({ plan, outline, ref }: PlanTextProps) {
  const { width } = useWindowDimensions()
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth: width }), [width])
  const sections = useMemo(() => sectionsOf(plan, outline), [plan, outline])
  const scroll = useRef<ComponentRef<typeof ScrollView>>(null)
  // Heading id to distance from the top of the scrolled content. The section views must stay
  // direct children of the `ScrollView`, as `layout.y` is measured against the parent. It is a ref
  // because a new position needs no new render.
  const offsets = useRef(new Map<string, number>())
  useImperativeHandle(ref, () => ({
    // A heading that hasn't been measured yet scrolls to the top.
    scrollTo: ({ id }) => scroll.current?.scrollTo({ y: offsets.current.get(id) ?? 0, animated: true }),
  }))
  return (
    <ScrollView ref={scroll} nestedScrollEnabled contentContainerStyle={{ gap: spacing.md }}>
      {sections.map(({ id, text }) => (
        <View key={id} onLayout={({ nativeEvent }) => offsets.current.set(id, nativeEvent.layout.y)}>
          {text.trim() ? <MarkdownBody layout={layout} text={text} /> : null}
        </View>
      ))}
    </ScrollView>
  )
}
