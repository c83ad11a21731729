/*
 * Shows one request out of a list, with a header for reaching the others. The outer component
 * settles the companion look and the file context and provides them to everything below. The inner
 * one picks the active request, builds the header's queue and the touch layout, and decides
 * whether the card needs a scroll view around it. Which request is chosen belongs to the caller,
 * who is told through onChoose.
 */
import { type ReactNode, useMemo } from 'react'
import { ScrollView, useWindowDimensions, View } from 'react-native'
import type { PendingInteraction } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { spacing } from '@/theme/tokens'
import { selectActivePendingInteraction } from '../conversation/requests/interaction-handling'
import { buildPendingInteractionQueuePresentation } from '../conversation/requests/interaction-queue'
import { interactionKind, readRequestId } from '../conversation/requests/pending-interaction'
import { ChatFilePathContext, type ChatFilePaths } from '../rich-text/links/chat-file-path-context'
import { type CompanionIdentity, CompanionLookContext } from './companion-look'
import { InteractionItem } from './interaction-item'
import { PendingTaskHeader } from './pending-task-header'
import { PendingAnswerFocusContext, usePendingQuestionScroll } from './questions/use-pending-question-scroll'
import { useRequestStyles } from './request-styles'
import { buildInteractionTouchLayout } from './touch-layout'

interface InteractionPanelContentProps {
  deviceId: string
  sessionId: string
  interactions: readonly PendingInteraction[]
  /** The request that the user looks at; none of that id: the most urgent one. */
  chosenId: string | null
  onChoose: (requestId: string | null) => void
  onError: (text: string | null) => void
  /** Stands inside something else that scrolls. */
  embedded?: boolean
  onCollapse?: (requestId: string) => void
}
export interface InteractionPanelProps extends InteractionPanelContentProps {
  companion?: boolean
  companionIdentity?: CompanionIdentity
  hangFromAvatar?: boolean
  /** Lets the files that a request names be opened. */
  fileContext?: ChatFilePaths | null
}

/** What the agents of a task wait for, with the way to answer. */
export function InteractionPanel(props: InteractionPanelProps) {
  const { companion = false, companionIdentity, hangFromAvatar = false, fileContext, ...content } = props
  // An identity counts only under the companion look and with a non-empty name. Without one the
  // avatar goes too: a name of '' with an avatar gives a null identity, and the panel does not
  // hang from anything.
  const identity = companion && companionIdentity?.name ? companionIdentity : null
  const hangsFromAvatar = hangFromAvatar && Boolean(identity?.avatar)
  // Memoized because the object is a context value: a fresh one at each render would make its
  // consumers render again.
  const look = useMemo(() => ({ companion, identity, hangsFromAvatar }), [companion, identity, hangsFromAvatar])
  const body = <InteractionPanelContent {...content} />
  const hung = hangsFromAvatar ? <CompanionHungRow avatar={identity?.avatar}>{body}</CompanionHungRow> : body
  // Undefined and null differ here: undefined leaves a surrounding file context in force, while
  // null provides null and so shuts it off.
  return (
    <CompanionLookContext value={look}>
      {fileContext === undefined ? hung : <ChatFilePathContext value={fileContext}>{hung}</ChatFilePathContext>}
    </CompanionLookContext>
  )
}

function CompanionHungRow({ avatar, children }: { avatar: ReactNode; children: ReactNode }) {
  return (
    <View style={{ flexDirection: 'row', gap: spacing.sm }} testID="interaction.companionRow">
      {avatar}
      <View style={{ flex: 1, minWidth: 0 }}>{children}</View>
    </View>
  )
}

/**
 * Used for the layout whatever the active card offers, so the measures depend on the window's
 * width alone and stay put when the user moves between requests.
 */
const MOST_ACTIONS = 3
const BELOW = { paddingBottom: spacing.lg }

/** One request at a time, the most urgent first; the header leads to the others. */
function InteractionPanelContent(props: InteractionPanelContentProps) {
  // Despite its name, item collects the remaining props (deviceId, sessionId and onError). The
  // request itself is passed to the card after the spread.
  const { interactions, chosenId, onChoose, embedded = false, onCollapse, ...item } = props
  const styles = useRequestStyles()
  const { language } = useTranslation()
  const { width } = useWindowDimensions()
  const touchLayout = useMemo(
    () => buildInteractionTouchLayout({ screenWidth: width, actionCount: MOST_ACTIONS }),
    [width],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: its texts follow the language
  const queue = useMemo(() => buildPendingInteractionQueuePresentation(interactions), [interactions, language])
  const active = selectActivePendingInteraction(interactions, chosenId)
  const activeId = active ? readRequestId(active) : null
  // Called before the early return, since hooks may not be skipped; without an active request it
  // gets null.
  const answerScroll = usePendingQuestionScroll(activeId)
  if (!active) return null
  // The active mark is added outside the memo, so choosing another request does not rebuild the
  // queue.
  const presentation = {
    ...queue,
    items: queue.items.map((entry) => ({ ...entry, active: entry.requestId === activeId })),
  }
  // Folding is recorded by id, so a request without a readable one offers no way to fold it.
  const collapse = onCollapse && activeId ? () => onCollapse(activeId) : undefined
  // The key gives each request a fresh card, so that local state such as a started edit does not
  // carry over to the next.
  const card = <InteractionItem key={activeId} {...item} item={active} touchLayout={touchLayout} />
  // An embedded panel already scrolls with its surroundings, and the issue_confirm card has a
  // scroll view of its own. Both therefore skip the wrapper, and with it the answer focus context.
  return (
    <View style={[styles.root, { gap: touchLayout.rootGap, flexShrink: 1 }]}>
      <PendingTaskHeader
        presentation={presentation}
        touchLayout={touchLayout}
        onSelectRequest={onChoose}
        onCollapse={collapse}
      />
      {embedded || interactionKind(active) === 'issue_confirm' ? (
        card
      ) : (
        // The buttons stand at the end of what they decide about: whoever allows it has had all of it on screen.
        <ScrollView
          {...answerScroll.view}
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={BELOW}
          style={{ flexShrink: 1 }}
        >
          <PendingAnswerFocusContext value={answerScroll.focus}>{card}</PendingAnswerFocusContext>
        </ScrollView>
      )}
    </View>
  )
}
