/*
 * Connects a selectable text with the native selection menu. Once the text is laid out, its native
 * handle goes into state, and an effect attaches the menu under a fresh registration. A chosen
 * action comes back as an event carrying that registration, and is handed to the newest handlers
 * from the context. When the text unmounts or one of the effect's inputs changes, listener and
 * registration are both given up.
 */
import {
  type ComponentProps,
  type ComponentRef,
  createContext,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { findNodeHandle, type Text as PlatformText } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { findNativeModule } from '@/platform/device/native-module'
import { Text } from '@/ui/text/text'
import { commitSelectionMenuAction, type SelectionQuoteHandlers } from '../../rich-text/pages/selection-quotes'

/** What the screen does with a selected piece of a message. */
export const SelectionQuoteContext = createContext<SelectionQuoteHandlers | null>(null)

/**
 * The registration string links the calls: the one given to attach comes back in the event and is
 * what detach takes.
 */
interface SelectionMenuModule {
  attach(view: number, registration: string, quoteLabel: string, sideChatLabel: string): Promise<void>
  detach(registration: string): Promise<void>
  addListener(
    event: 'onAction',
    listener: (chosen: { registration: string; action: 'quote' | 'side-chat'; text: string }) => void,
  ): { remove(): void }
}
const menu = findNativeModule<SelectionMenuModule>('ZephynSelectionMenu')
/**
 * Shared by all mounted texts, so no two attachments of this module use the same registration. It
 * is raised before use: the first is '1'.
 */
let registrations = 0

function TextWithMenu({ selectable, onLayout, ...text }: ComponentProps<typeof Text>) {
  const { t } = useTranslation()
  const handlers = useContext(SelectionQuoteContext)
  const view = useRef<ComponentRef<typeof PlatformText>>(null)
  // Lets the listener reach the newest handlers although the effect does not depend on the
  // handlers object, which may be a new one at each render.
  const latest = useRef(handlers)
  useLayoutEffect(() => {
    latest.current = handlers
  })
  const [handle, setHandle] = useState<number | null>(null)
  const commitQuote = handlers?.commitQuote
  const quoteLabel = t('message.quote.menuLabel')
  const sideChatLabel = handlers?.askInSideChat ? t('session.sideChat.title') : ''
  useEffect(() => {
    if (!menu || handle === null || !selectable || !commitQuote) return
    const registration = String(++registrations)
    const listener = menu.addListener('onAction', ({ registration: chosen, action, text: selected }) => {
      // Each mounted text has its own listener on the one event, so the registration decides whose
      // selection it was. A choice is also dropped if commitQuote has been replaced since this
      // listener was added.
      const now = latest.current
      if (chosen === registration && now?.commitQuote === commitQuote) commitSelectionMenuAction(action, selected, now)
    })
    // The listener is in place before this call, so no action of the new registration can come too
    // early for it.
    menu.attach(handle, registration, quoteLabel, sideChatLabel).catch(() => undefined)
    return () => {
      listener.remove()
      menu.detach(registration).catch(() => undefined)
    }
  }, [handle, selectable, commitQuote, quoteLabel, sideChatLabel])
  return (
    <Text
      {...text}
      ref={view}
      selectable={selectable}
      onLayout={(event) => {
        // Only a laid out text is looked up. Later layouts that find the same handle leave the
        // state as it is, and the menu is not attached again.
        if (handlers && selectable) setHandle(findNodeHandle(view.current) ?? null)
        onLayout?.(event)
      }}
    />
  )
}

/**
 * Text that can be selected; the menu over a selection offers what the screen can do with it. Without that menu it is
 * plain text, which is not measured each time it grows.
 */
export const SelectionMenuText = menu ? TextWithMenu : Text
