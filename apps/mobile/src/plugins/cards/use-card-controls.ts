import { useEffect, useRef, useState } from 'react'
import { mergeWispCardFormValues, type WispCardFormValues } from 'tamber-shared/card-forms'
import { parseRemoteActionInvokeRequest, REMOTE_RESOURCE_INVOKE_CHANNEL } from 'tamber-shared/remote-resource-requests'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import {
  releaseWispCardFormDelivery,
  trackWispCardFormDelivery,
} from '@/device-link/provider/calls/card-form-deliveries'
import { useDeviceLinkOperations, useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import type { DeviceInvokeOptions } from '@/device-link/provider/device-link-types'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { every } from '@/lib/clock'
import { asRecord, readText } from '@/lib/read-record'
import { appState } from '@/platform/device/app-state'
import { useMessageHistoryActive } from '@/ui/panes/recent-message-histories'
import { invokePlugin } from '../plugin-calls'
import type { PluginCardData, PluginCardItem } from './card-data'

/** A file where the computer can fetch it. */
export interface AttachedFile {
  url: string
  name: string
}
interface Options {
  card: PluginCardData
  deviceId: string
  sessionId: string
  callId: string
  /** Reads the card anew. */
  reread: () => void
  /** Questions of the plugin come on this page from now on. */
  onPage?: (pageId: string) => void
  /** Waits for what is being typed; false when it can't be sent as it stands. */
  settleEdits?: () => Promise<boolean>
}
const CLIENT = { protocolVersion: 1, primitives: ['plugin-card-actions', 'plugin-card-forms'] }
/** A mail on its way takes only what belongs to that. */
export function mayPress({ mail }: PluginCardData, { id }: Pick<PluginCardItem, 'id'>): boolean {
  if (!mail || ['draft', 'error', 'unconfirmed'].includes(mail.state)) return true
  if (mail.pendingSend) return id === `mail:cancel:${mail.key}` || id === `mail:now:${mail.key}`
  return mail.state === 'sent' && id === `mail:continue:${mail.key}`
}
/** What became of a press must be known before the next one: a reading that fails is tried again. */
const REREAD_MS = 5_000
const closed = () => new Error('PLUGIN_PAGE_CLOSED')
const valuesOf = (card: PluginCardData): WispCardFormValues =>
  Object.fromEntries((card.form ?? []).map(({ name, value }) => [name, value]))

/** Presses the buttons of a plugin's card and sends its form. A press whose answer was lost is not repeated blindly. */
export function useCardControls({ card, deviceId, sessionId, callId, reread, settleEdits, onPage }: Options) {
  const { invoke, getConnectionState } = useDeviceLinkOperations()
  const isWithinReach = useIsDeviceWithinReach(deviceId)
  const isShown = useMessageHistoryActive()
  const latest = useRef({ card, isShown, reread, settleEdits })
  latest.current = { card, isShown, reread, settleEdits }
  const life = useRef({ isActive: true, isBusy: false, isFailed: false, isOut: false, isTooLong: false })
  const page = useRef<string | null>(null)
  const [busy, setBusy] = useState(false)
  const [failed, setFailed] = useState(false)
  /** The revision whose press was refused: it says so until the card changes or somebody presses again. */
  const [refusedAt, setRefusedAt] = useState<string | null>(null)
  const [tooLong, setTooLong] = useState(false)
  const [edits, setEdits] = useState<{ values: WispCardFormValues; base: WispCardFormValues } | null>(null)
  const changes = useRef<Promise<boolean>>(Promise.resolve(true))
  /** What was typed last has not arrived. */
  const isBehind = useRef(false)
  const owner = useRef(getMobileAuthOwner()).current
  const sessionKey = JSON.stringify([deviceId, sessionId])
  const incoming = valuesOf(card)
  const values = edits ? mergeWispCardFormValues(edits.values, edits.base, incoming) : incoming

  /** Also what was typed since the last drawing. */
  const newest = useRef(values)
  newest.current = values

  useEffect(() => {
    const state = life.current
    state.isActive = true
    return () => {
      state.isActive = false
      releaseWispCardFormDelivery(sessionKey, callId)
    }
  }, [sessionKey, callId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the computer's return is a reason to send it again
  useEffect(() => {
    // It knows nothing of its pages after a new start.
    if (!isWithinReach) page.current = null
    else if (isBehind.current) sendChange(newest.current)
  }, [isWithinReach])
  useEffect(
    () => (failed && isWithinReach ? every(REREAD_MS, () => latest.current.reread()) : undefined),
    [failed, isWithinReach],
  )
  // What was read after a press says what became of it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading gives a new card
  useEffect(() => {
    // Nobody takes the change any more, and no message must wait for it.
    if (isBehind.current && !mayPress(card, { id: card.changeAction ?? '' })) {
      isBehind.current = false
      releaseWispCardFormDelivery(sessionKey, callId)
    }
    if (life.current.isOut) return
    Object.assign(life.current, { isBusy: false, isFailed: false })
    setBusy(false)
    setFailed(false)
  }, [card])

  const isCurrent = () => life.current.isActive && isMobileAuthOwnerCurrent(owner)
  const setState = (state: { isBusy: boolean; isFailed: boolean }) => {
    Object.assign(life.current, state)
    setBusy(state.isBusy)
    setFailed(state.isFailed)
  }

  const submit = async (
    item: PluginCardItem,
    prompt?: string,
    formValues?: WispCardFormValues,
    mailAttachment?: AttachedFile,
  ): Promise<boolean> => {
    const isChange = formValues !== undefined
    const { card: asked } = latest.current
    const mayStart = isChange || (!life.current.isBusy && !life.current.isFailed)
    const { status } = getConnectionState(deviceId)
    if (!mayPress(asked, item)) return false
    if (!mayStart || item.disabled || (item.submit && !asked.form) || !latest.current.isShown) return false
    if (appState.get() !== 'active') return false
    life.current.isTooLong = false
    if (!isChange) {
      setState({ isBusy: true, isFailed: false })
      setRefusedAt(null)
      life.current.isOut = true
    }
    const guarded: typeof invoke = (device, channel, args, options?: DeviceInvokeOptions) =>
      invoke(device, channel, args, {
        ...options,
        preSend() {
          const { card: now, isShown: isStillShown } = latest.current
          const isSame = now.revision === asked.revision || isChange || now.changeAction !== undefined
          if (!isCurrent() || !isStillShown || appState.get() !== 'active' || !isSame) throw closed()
        },
      })
    try {
      if (status !== 'online') throw new Error('NOT_CONNECTED')
      if (item.submit && !isChange && (await latest.current.settleEdits?.()) === false) {
        life.current.isOut = false
        setState({ isBusy: false, isFailed: false })
        return false
      }
      if (item.submit && !isChange && !(await changes.current)) {
        sendChange(newest.current)
        if (!(await changes.current)) throw new Error('CARD_FORM_SYNC_FAILED')
      }
      // A computer that has just come back may miss the first call: this one does nothing yet.
      page.current ??= await withTransientRemoteRetry(() => openPage(guarded, asked.pluginId))
      const pageId = page.current
      if (!isChange) onPage?.(pageId)
      const input = {
        ...{ revision: asked.revision, pageId },
        ...(prompt !== undefined && { prompt }),
        ...(item.submit && { formValues: formValues ?? newest.current }),
        ...(mailAttachment && { mailAttachment }),
        ...(isChange && { formChange: true }),
        ...(asked.changeAction && { formKey: asked.changeAction }),
      }
      const collectionId = 'plugin-results'
      const resourceRef = { collectionId, kind: 'card', id: JSON.stringify([sessionId, callId]) }
      const request = { client: CLIENT, collectionId, resourceRef, actionId: item.id, input }
      // No computer takes more than so much at once.
      life.current.isTooLong = parseRemoteActionInvokeRequest(request) === null
      if (isCurrent()) setTooLong(life.current.isTooLong)
      if (life.current.isTooLong) throw new Error('CARD_TOO_LONG')
      await guarded(deviceId, REMOTE_RESOURCE_INVOKE_CHANNEL, [request])
      if (!isChange) life.current.isOut = false
      // A form that was sent keeps the card busy until it has been read again.
      if (isCurrent() && !isChange && !item.submit) setState({ isBusy: false, isFailed: false })
      if (isCurrent() && item.submit && !isChange) latest.current.reread()
      return true
    } catch {
      if (!isChange) life.current.isOut = false
      if (!isCurrent()) return false
      // Nothing has left the phone: it can be shortened and sent.
      if (life.current.isTooLong) {
        if (!isChange) setState({ isBusy: false, isFailed: false })
        return false
      }
      page.current = null
      if (!isChange) {
        setState({ isBusy: false, isFailed: true })
        setRefusedAt(asked.revision)
      }
      latest.current.reread()
      return false
    }
  }

  const openPage = async (call: typeof invoke, pluginId: string): Promise<string> => {
    const opened = asRecord(await invokePlugin(call, deviceId, pluginId, 'open-interaction'))
    const pageId = readText(opened?.pageId)
    if (!isCurrent() || pageId === null) {
      if (opened && isMobileAuthOwnerCurrent(owner))
        invokePlugin(invoke, deviceId, pluginId, 'close', opened).catch(() => undefined)
      throw closed()
    }
    return pageId
  }

  /** One after the other, in the order in which they were made. */
  const sendChange = (next: WispCardFormValues) => {
    const { changeAction } = latest.current.card
    if (!changeAction) return
    const item = { id: changeAction, label: '', disabled: false, submit: true, primary: false }
    changes.current = changes.current.then(async () => {
      const hasArrived = await submit(item, undefined, next)
      isBehind.current = !hasArrived
      return hasArrived
    })
    trackWispCardFormDelivery(sessionKey, callId, changes.current)
  }
  const changeField = (name: string, value: string, beside: WispCardFormValues = {}) => {
    if (card.mail && !mayPress(card, { id: card.changeAction ?? '' })) return
    const next = { ...newest.current, ...beside, [name]: value }
    newest.current = next
    setEdits({ values: next, base: incoming })
    sendChange(next)
  }
  /** True once the mail has it. */
  const deliver = (file: AttachedFile): Promise<boolean> => {
    const id = `mail:attach:${card.mail?.key}`
    return submit({ id, label: '', disabled: false, submit: true, primary: false }, undefined, undefined, file)
  }
  return {
    busy,
    failed,
    wasRefused: refusedAt === card.revision,
    tooLong,
    isWithinReach,
    values,
    submit,
    changeField,
    deliver,
  }
}
