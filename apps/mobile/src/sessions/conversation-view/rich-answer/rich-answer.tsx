/*
 * Turns the source of an answer into a document and draws its root parts inside a context. The
 * source goes through a stream into a snapshot, and the snapshot together with the stored choices
 * gives the resolved values. A part writes back with `choose`; the store then tells its
 * subscribers, and the values are worked out again.
 */
import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { View } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import type { Palette } from '@/theme/palettes'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { RichAnswerStream } from '../../rich-text/rich-answers/rich-answer-stream'
import type { RichPalette } from '../../rich-text/rich-answers/rich-answer-style'
import { richResolvedValues } from '../../rich-text/rich-answers/rich-answer-values'
import { richInteractions, richViewStateKey } from './interactions'
import { type RichDocument, RichDocumentContext } from './rich-document-context'
import { RichNodeView } from './rich-node-view'

interface RichAnswerProps {
  source: string
  /** No more of it will come. */
  complete: boolean
  /**
   * `RichAnswer` takes this without the user and hands it on with the user's id in front.
   */
  stateKey: string
}

/** An answer that can be worked with: figures that follow what is chosen, and buttons that write back. */
export function RichAnswer({ stateKey, ...answer }: RichAnswerProps) {
  const { user } = useAuth()
  // This is also the React key, so another user or another answer starts with a new stream and
  // does not take over the old one.
  const key = richViewStateKey(user?.id, stateKey)
  return <RichDocumentView key={key} {...answer} stateKey={key} />
}

const richPalette = (colors: Palette): RichPalette => ({
  primary: colors.textPrimary,
  secondary: colors.textSecondary,
  tertiary: colors.textTertiary,
  success: colors.statusDone,
  warning: colors.warningFg,
  danger: colors.statusError,
  border: colors.border,
})

function RichDocumentView({ source, complete, stateKey }: RichAnswerProps) {
  const { colors } = useTheme()
  // Kept in state so that one stream sees the source through all its updates.
  const [stream] = useState(() => new RichAnswerStream())
  const [width, setWidth] = useState(0)
  useEffect(() => void richInteractions.load(), [])
  const snapshot = useMemo(() => stream.update(source, complete), [stream, source, complete])
  // useSyncExternalStore compares results by identity, so the store has to return the same object
  // while nothing has changed.
  const read = () => richInteractions.get(stateKey)
  const chosen = useSyncExternalStore(
    useCallback((listener: () => void) => richInteractions.subscribe(listener), []),
    read,
    read,
  )
  // The parts read this through context, so the memo spares them a redraw when none of its inputs
  // changed.
  const document = useMemo<RichDocument>(
    () => ({
      ...{ snapshot, width, complete, stateKey },
      values: richResolvedValues(snapshot, chosen),
      palette: richPalette(colors),
      choose: (values) => void richInteractions.set(stateKey, values),
      renderNode: (id, inherited) => <RichNodeView key={id} id={id} inherited={inherited} />,
    }),
    [snapshot, chosen, colors, width, complete, stateKey],
  )
  return (
    <RichDocumentContext value={document}>
      <View
        onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
        style={{ gap: spacing.lg }}
        testID="message.richAnswer"
      >
        {snapshot.roots.map((id) => (
          <RichNodeView key={id} id={id} />
        ))}
      </View>
    </RichDocumentContext>
  )
}
