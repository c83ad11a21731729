/*
 * Shows a button for each step the phone can do and, once one is chosen, loads the form for it on
 * demand. The selection carries the identity of the request it was made for, so a form doesn't
 * carry over to another request.
 */
import { type ComponentType, useEffect, useState } from 'react'
import { View } from 'react-native'
import type { InteractionRequest } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord } from '@/lib/read-record'
import { showAlert } from '@/platform/device/alerts'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { mobilePluginSetupActions, type PluginSetupNativeAction } from './native-actions'
import type { PluginSetupNativeFormProps } from './plugin-setup-native-form'

interface PluginSetupNativeActionsProps {
  request: InteractionRequest
  deviceId: string
  disabled: boolean
}

/** A button for each step that can be done here. */
export function PluginSetupNativeActions({ request, deviceId, disabled }: PluginSetupNativeActionsProps) {
  const { t } = useTranslation()
  // Revision is left out on purpose of this key: a new revision of the same request keeps the open
  // form, while another device, request or wisp closes it.
  const identity = JSON.stringify([deviceId, request.requestId, asRecord(request.wisp)?.id])
  const [selection, select] = useState<{ action: PluginSetupNativeAction; identity: string } | null>(null)
  const [Form, setForm] = useState<ComponentType<PluginSetupNativeFormProps> | null>(null)
  const actions = mobilePluginSetupActions(request)
  const close = () => select(null)
  useEffect(() => {
    select((chosen) => (chosen?.identity === identity ? chosen : null))
  }, [identity])

  const choose = async (action: PluginSetupNativeAction) => {
    select({ action, identity })
    try {
      const form = (await import('./plugin-setup-native-form')).default
      // React calls a function passed to a state setter as an updater. The wrapper makes it store
      // the component itself.
      setForm(() => form)
    } catch {
      // Without this the selection would stay set with no form to close it, and the buttons would
      // remain disabled.
      close()
      showAlert({ title: t('plugins.actionFailed') })
    }
  }
  // An open form stays mounted when the request stops listing its step, so a run in it isn't cut
  // off by the unmount.
  if (actions.length === 0 && !selection) return null
  return (
    <View style={{ gap: spacing.sm }}>
      {actions.map((action) => (
        <MainWindowActionButton
          key={action.action.actionId}
          action={{
            ...{ label: action.title, tone: 'primary', disabled: disabled || selection !== null },
            ...{ onPress: () => void choose(action), testID: `plugins.setup.action.${action.stepId}` },
          }}
          style={{ minHeight: 44 }}
        />
      ))}
      {selection?.identity === identity && Form ? (
        <Form
          deviceId={deviceId}
          disabled={disabled}
          initialAction={actions.find(({ stepId }) => stepId === selection.action.stepId) ?? selection.action}
          onClosed={close}
          requestIdentity={identity}
          requestRevision={Number(request.revision)}
        />
      ) : null}
    </View>
  )
}
