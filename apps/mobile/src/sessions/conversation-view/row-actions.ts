import type { ComponentType, ReactNode } from 'react'
import { createContext, useContext } from 'react'
import type { MessageRenderItem } from '../conversation/render-items'
import type { PendingSendActions } from '../outbox/use-pending-send-actions'
import type { MessagePayload } from '../presentation/message-payload'
import type { PayloadMedia } from '../presentation/payload-media'
import type { MobileToolInputProjection } from '../presentation/tool-input-projection'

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
  onResolveRemoteMedia?(
    media: Pick<PayloadMedia, 'kind' | 'url' | 'previewable'>,
    options?: { signal?: AbortSignal },
  ): Promise<{ url: string }>
  onLoadToolInput?(projection: MobileToolInputProjection): Promise<{ toolName: string; body: string }>
  onDiagnoseError?(error: { message: string; details: string }): void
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
