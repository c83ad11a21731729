/*
 * Shows a plugin setup request within the conversation and offers to cancel it. The session and
 * device come from the route, with the session store as second source for the device, and the
 * cancel decision is built from the request. Cancelling sends that decision to the device and
 * shows an error line unless the reply reports it as accepted.
 */
import { useLocalSearchParams } from 'expo-router'
import { useCallback, useRef, useState } from 'react'
import { View } from 'react-native'
import type { InteractionRequest } from 'tamber-shared/records'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, type UnknownRecord } from '@/lib/read-record'
import { spacing } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { buildPluginSetupCancelDecision } from '../conversation/requests/interaction-handling'
import { remoteSessionStore } from '../store/remote-session-store'
import { useGatedStoreSnapshot } from '../store/subscription-gate'
import { PluginSetupMessageContent } from './plugin-setup-card'
import { useRequestStyles } from './request-styles'

/**
 * A route parameter can arrive as a list; its first entry counts.
 */
const first = (value: string | string[] | undefined) => (Array.isArray(value) ? value[0] : value) ?? ''

/** A plugin's setup as the conversation keeps it. While the computer still waits for it, it can be called off. */
export function AuthorizationMessageCard({ authorization }: { authorization: UnknownRecord }) {
  const request = authorization as InteractionRequest
  const styles = useRequestStyles()
  const { t } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const params = useLocalSearchParams<{ sessionId?: string | string[]; deviceId?: string | string[] }>()
  const sessionId = first(params.sessionId)
  // Memoized by session, so the reader handed to the store hook keeps its identity between
  // renders.
  const readDevice = useCallback(() => remoteSessionStore.getSessionDeviceId(sessionId) ?? '', [sessionId])
  const listedDeviceId = useGatedStoreSnapshot(readDevice, sessionId)
  const deviceId = first(params.deviceId) || listedDeviceId
  // A ref changes at once, while busy is seen only after the next render. Two quick taps could
  // both find busy false, but the second finds this set.
  const inFlight = useRef(false)
  const [busy, setBusy] = useState(false)
  const [failed, setFailed] = useState(false)
  // Null for a finished request or when the builder has no decision to give. The content then gets
  // no onCancel, and likewise while no device is known.
  const decision = request.terminal === true ? null : buildPluginSetupCancelDecision(request)

  const cancel = async () => {
    if (inFlight.current) return
    inFlight.current = true
    setBusy(true)
    setFailed(false)
    // A rejected call becomes null, so it fails the test below just as a refusal does, and the
    // lines that free the button still run.
    const reply = await invoke(deviceId, 'tamber:resolve-interaction', [request.requestId, decision]).catch(() => null)
    // Anything but a literal true counts as a failure, including a reply that is not a record.
    if (asRecord(reply)?.accepted !== true) setFailed(true)
    inFlight.current = false
    setBusy(false)
  }
  return (
    <View style={{ marginVertical: spacing.sm, gap: spacing.xs }} testID="authorization.message">
      <PluginSetupMessageContent
        request={request}
        busy={busy}
        onCancel={decision && deviceId ? () => void cancel() : undefined}
      />
      {failed ? <Text style={styles.error}>{t('devices.companions.actionFailed')}</Text> : null}
    </View>
  )
}
