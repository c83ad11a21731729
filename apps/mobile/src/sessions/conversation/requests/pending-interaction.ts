/*
 * Reads single fields of a request whose content is not typed, giving null for what can't be read,
 * so that the cards share one way of reading them.
 */
import type { InteractionRequest, PendingInteraction } from 'tamber-shared/records'
import { readName, readText } from '@/lib/read-record'

/**
 * The fallback matches none of the known kinds, so such a request gets no summary.
 */
export const interactionKind = ({ request }: PendingInteraction): string => readText(request.kind) ?? 'interaction'
/** A request without an id cannot be settled from here. */
export const readRequestId = ({ request }: PendingInteraction): string | null => readName(request.requestId)

export const permissionToolName = (request: InteractionRequest): string | null => readName(request.toolName)
export const planReviewPlan = (request: InteractionRequest): string | null => readName(request.plan)
export const planReviewFilePath = (request: InteractionRequest): string | null => readName(request.planFilePath)
