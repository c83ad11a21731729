/*
 * Puts a titled sheet surface into a modal and gives the contents a way to close it before they
 * act. A row hands its action to `closeThen` through the dismiss context; the action is kept while
 * the sheet leaves and is run from the modal's `onClosed`. Snap state and the close-first logic
 * both follow `visible`, which the caller owns.
 */
import type { ReactNode } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { SheetModal } from '../sheets/sheet-modal'
import { SheetSurface, type SheetSurfaceProps } from '../sheets/sheet-surface'
import type { ContextSheetSnap } from '../sheets/snap-heights'
import { useCloseFirst } from '../sheets/use-close-first'
import { useSheetSnap } from '../sheets/use-sheet-snap'
import { ContextSheetError } from './context-sheet-rows'
import { ContextSheetDismissContext } from './dismiss-context'

interface ContextSheetProps {
  visible: boolean
  title: string
  onClose: () => void
  /**
   * When given, a close request from the system, such as Android's back button, goes here instead
   * of to `onClose`. A press on the backdrop still closes.
   */
  onBack?: () => void
  /** It has gone from the screen. */
  onClosed?: () => void
  /** Between the title and what scrolls. */
  pinnedTop?: ReactNode
  initialSnap?: ContextSheetSnap
  /** For contents that scroll in a way of their own. */
  renderScrollContent?: SheetSurfaceProps['renderScrollContent']
  /** Above the rows. */
  media?: ReactNode
  children?: ReactNode
  /**
   * Shown as the last thing in the content, beneath the children; an empty text shows nothing.
   */
  error?: string
  footer?: ReactNode
  testID?: string
}

/** The actions and settings of one thing. */
export function ContextSheet(props: ContextSheetProps) {
  const { visible, onClose, onBack, testID } = props
  const { t } = useTranslation()
  const snap = useSheetSnap(visible, props.initialSnap)
  const { closeThen, runChosen } = useCloseFirst(visible, onClose)
  return (
    <SheetModal
      visible={visible}
      keyboardAvoiding
      onBackdropPress={onClose}
      onRequestClose={onBack ?? onClose}
      onClosed={() => {
        // The chosen action goes first, so it has already been started when the caller hears that
        // the sheet is gone.
        runChosen()
        props.onClosed?.()
      }}
      backdropTestID={testID ? `${testID}.backdrop` : undefined}
    >
      <ContextSheetDismissContext value={closeThen}>
        <SheetSurface
          {...snap}
          title={props.title}
          onBack={onBack}
          backAccessibilityLabel={t('interaction.contextSheet.backAccessibility')}
          onClose={onClose}
          pinnedTop={props.pinnedTop}
          footer={props.footer}
          renderScrollContent={props.renderScrollContent}
          testID={testID}
        >
          {props.media}
          {props.children}
          {props.error ? <ContextSheetError text={props.error} /> : null}
        </SheetSurface>
      </ContextSheetDismissContext>
    </SheetModal>
  )
}
