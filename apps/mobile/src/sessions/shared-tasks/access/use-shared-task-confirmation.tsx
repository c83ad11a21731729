/*
 * Turns a yes-or-no dialog into a promise that a caller can await. confirm stores the question
 * together with its resolve function, the returned dialog shows it, and settle clears it and
 * passes on the answer. The caller has to render dialog itself, or the promise stays pending until
 * the component unmounts.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { ScrollView, View } from 'react-native'
import { moveScreenReaderTo } from '@/platform/views/screen-reader-focus'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import type { ConfirmRequest } from '@/ui/sheets/confirm'
import { ModalCard } from '@/ui/sheets/modal-card'
import { Text } from '@/ui/text/text'
import type { ViewRef } from '@/ui/view-ref'

interface OpenRequest extends ConfirmRequest {
  answer(agreed: boolean): void
}

/** Asks before something is done that others will feel. One question at a time; a second one counts as "no". */
export function useSharedTaskConfirmation() {
  const [request, setRequest] = useState<OpenRequest | null>(null)
  // Holds the same object as the state above, but changes at once instead of at the next render.
  // That is how confirm notices an open question even when it is called twice before React has
  // redrawn.
  const open = useRef<OpenRequest | null>(null)
  const settle = useCallback((agreed: boolean) => {
    const current = open.current
    // Emptied before the answer goes out: a second tap on a dialog that is still visible finds
    // null and answers nothing, and the next question can open.
    open.current = null
    setRequest(null)
    current?.answer(agreed)
  }, [])
  // Going away counts as "no". Without this, a caller such as leave() would wait on its await for
  // good and never reach its finally block.
  useEffect(() => () => open.current?.answer(false), [])
  const confirm = useCallback((question: ConfirmRequest): Promise<boolean> => {
    // The question already on screen stays there and keeps its own promise; only the newcomer is
    // turned down.
    if (open.current) return Promise.resolve(false)
    return new Promise((answer) => {
      // The promise's resolve function becomes answer, so settling the request is what wakes the
      // caller.
      open.current = { ...question, answer }
      setRequest(open.current)
    })
  }, [])
  return { confirm, dialog: request && <ConfirmationDialog request={request} onAnswer={settle} /> }
}

function ConfirmationDialog({ request, onAnswer }: { request: OpenRequest; onAnswer: (agreed: boolean) => void }) {
  const styles = useThemedStyles(createStyles)
  // Points at the cancel button, where the screen reader lands when the card appears, so the
  // choice that changes nothing is met first.
  const cancel = useRef<ViewRef>(null)
  return (
    <ModalCard
      visible
      onRequestClose={() => onAnswer(false)}
      onShow={() => moveScreenReaderTo(cancel.current)}
      style={styles.card}
      testID="sharedTask.confirmDialog"
      backdropTestID="sharedTask.confirmBackdrop"
    >
      <ScrollView style={styles.scroll} contentContainerStyle={styles.words}>
        <Text accessibilityRole="header" style={styles.title}>
          {request.title}
        </Text>
        {request.message ? <Text style={styles.message}>{request.message}</Text> : null}
      </ScrollView>
      <View style={styles.actions}>
        <MainWindowActionButton
          grow
          buttonRef={cancel}
          numberOfLines={0}
          style={styles.button}
          action={{ label: request.cancelLabel, onPress: () => onAnswer(false), testID: 'sharedTask.confirmCancel' }}
        />
        <MainWindowActionButton
          grow
          numberOfLines={0}
          style={styles.button}
          action={{
            label: request.confirmLabel,
            tone: request.destructive ? 'danger-solid' : 'primary',
            // The one path that answers true; the cancel button and a close request both answer
            // false.
            onPress: () => onAnswer(true),
            testID: 'sharedTask.confirmAccept',
          }}
        />
      </View>
    </ModalCard>
  )
}

/**
 * The card stops at 80% of the height and only the words may shrink, so a long message scrolls
 * while the buttons stay in view. The buttons wrap onto a second row when two of at least 120
 * don't fit side by side.
 */
const createStyles = (colors: Palette) =>
  ({
    card: { maxWidth: 400, maxHeight: '80%', gap: spacing.xl },
    scroll: { flexGrow: 0, flexShrink: 1 },
    words: { gap: spacing.sm },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    message: { ...textStyles.bodySmall, color: colors.textSecondary },
    actions: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
    button: { minWidth: 120 },
  }) as const
