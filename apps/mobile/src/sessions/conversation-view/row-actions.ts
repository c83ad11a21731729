import type { ComponentType, ReactNode } from 'react'
import { createContext, useContext } from 'react'
import type { MessageRenderItem } from '../conversation/items/render-items'
import type { NormalizedMessage } from '../conversation/messages/normalized-message'
import type { PendingSendActions } from '../outbox/pending/use-pending-send-actions'
import type { MessagePayload } from '../presentation/messages/message-payload'
import type { MobileToolInputProjection } from '../presentation/tools/tool-input-projection'
import type { BrumeCardWorker } from '../presentation/work/brume-cards'
import type { MessageDraft } from './bubble/message-draft'
import type { ResolveRemoteMedia } from './media/use-shown-picture'

/** What the list hands to every row: facts of the session, and what a row may ask for. */
export interface MessageRowActions {
  screenWidth: number
  remoteDeviceId: string
  viewerDeviceId?: string
  isSessionStreaming: boolean
  tamberTurnRunning?: boolean
  lastUserInputClientId?: string
  continuationTurnClientId?: string
  continuationInFlightProjectionCapability?: 'supported' | 'legacy' | 'unknown'
  /** Replaces the running time in the title of running work. */
  companionAttentionLabel?: string
  companionAvatar?: ReactNode
  /** The row stands inside a block of work. */
  intermediateProcess?: boolean
  /** What can be done with inputs that are still on their way. */
  pendingSend?: PendingSendActions
  onOpenPayload?(payload: MessagePayload): void
  onOpenSessionLink?(url: string): void
  onOpenOriginSession?(sessionId: string): void
  onOpenSourceDevice?(deviceId: string): void
  onOpenTeamWorker?(worker: BrumeCardWorker): void
  onResolveRemoteMedia?: ResolveRemoteMedia
  onLoadToolInput?(projection: MobileToolInputProjection): Promise<{ toolName: string; body: string }>
  /** Sends a generated picture again that did not arrive. */
  onRetryImageDelivery?(imageId: string): Promise<unknown>
  onDiagnoseError?(error: { message: string; details: string }): void

  // What can be done with a whole message. Nothing is offered that is missing here.
  onCopyMessageLink?(clientId: string): void
  onAddToChat?(message: NormalizedMessage): void
  onAskInSideChat?(message: NormalizedMessage): void
  onEditMessage?(clientId: string, draft: MessageDraft): void
  onPreviewRewind?(clientId: string, draft: MessageDraft): void
  onForkMessage?(clientId: string, draft?: MessageDraft): void
  onDeleteMessage?(clientId: string): void
  onEnterShareSelection?(clientId: string): void
  /** Under which name the conversation's messages are ticked. */
  shareSelectionScope?: string
  /** The picture of the ticked messages is being made. */
  shareSelectionBusy?: boolean
  /** Another message is being edited, or the conversation is being changed. */
  messageActionsLocked?: boolean
}

export interface RowProps<Type extends MessageRenderItem['type'] = MessageRenderItem['type']> {
  item: Extract<MessageRenderItem, { type: Type }>
  actions: MessageRowActions
  focused?: boolean
}

/** Draws any row. Cards that hold other rows take it from here, so that no card knows them all. */
export const RowView = createContext<ComponentType<RowProps> | null>(null)

export function useRowView(): ComponentType<RowProps> {
  const View = useContext(RowView)
  if (!View) throw new Error('A row that holds rows needs a conversation around it')
  return View
}
