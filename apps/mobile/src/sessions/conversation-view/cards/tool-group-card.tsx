/*
 * Draws a run of tool calls as one foldable panel, with a header that sums them up and a body that
 * holds one row for each call. The tools are first turned into presentation objects, header and
 * rows together in a single memo, so the markup only has to place them. The screen width gives two
 * further layouts: one shapes the panel and its rail, the other the contents of the rows.
 */
import { Bot } from 'lucide-react-native'
import { useMemo } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconStroke } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { buildMessageContentLayout } from '../../message-content-layout'
import { summarizeToolRowPresentation } from '../../presentation/tools/tool-row'
import { summarizeToolGroupPresentation } from '../../presentation/work/panel-headers'
import type { RowProps } from '../row-actions'
import { buildMessageHierarchyLayout } from '../view-layouts'
import { FoldablePanel, Rail } from './foldable-panel'
import { ToolActionRow } from './tool-action-row'

/** Several things done in a row, summed up in one line. */
export function ToolGroupCard({ item, actions }: RowProps<'tool_group'>) {
  const { colors } = useTheme()
  // Read only as a dependency of the memo below. The summarizers are not passed a language, so
  // without it a switch of language would leave the old texts standing until the tools or the
  // streaming flag changed.
  const { language } = useTranslation()
  const { screenWidth, isSessionStreaming } = actions
  const { tools } = item
  const contentLayout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  const layout = useMemo(() => buildMessageHierarchyLayout({ screenWidth, summaryCount: 0 }), [screenWidth])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the texts follow the language
  const { group, rows } = useMemo(
    () => ({
      group: summarizeToolGroupPresentation({ tools }, { isSessionStreaming }),
      rows: tools.map((tool) => summarizeToolRowPresentation(tool, { isSessionStreaming })),
    }),
    [tools, isSessionStreaming, language],
  )
  const { header } = group
  return (
    <FoldablePanel
      blockId={item.key}
      title={header.title}
      subtitle={header.subtitle}
      layout={layout}
      variant={header.variant}
      chevronPosition={header.chevronPosition}
      chevronSize={header.chevronSize}
      leadingIcon={
        group.hasRunning ? (
          <Spinner size={header.iconSize} color={colors.textTertiary} />
        ) : (
          <Bot size={header.iconSize} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
        )
      }
      testID="message.toolGroupToggle"
    >
      <Rail layout={layout}>
        {tools.map((tool, index) => {
          // The rows are mapped from this same array, so the index pairs a call with its own
          // summary. Filtering or sorting one of the two alone would put summaries on the wrong
          // calls.
          const row = rows[index]
          return row ? (
            <ToolActionRow key={tool.key} actions={actions} contentLayout={contentLayout} row={row} tool={tool} />
          ) : null
        })}
      </Rail>
    </FoldablePanel>
  )
}
