import { useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { DEVICE_LINK_API_BASE_URL } from '@/auth/session-realm'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { asRecord, readText } from '@/lib/read-record'
import { useIsShown } from '@/lib/use-is-shown'
import {
  DEVICES_PATH,
  publishSavedSelfDeviceName,
  SETTINGS_DEVICE_TIMEOUT_MS,
  selfDeviceNameKey,
  useSelfDeviceName,
} from './self-device-name'

type Pending = 'rename' | 'reset' | null
interface Message {
  kind: 'error' | 'info'
  text: string
}

/** The field with this device's name, and what can be done with it: one request at a time. */
export function useRenameSelfDevice() {
  const { t } = useTranslation()
  const { accountGeneration, apiFetch, deviceId } = useAuth()
  const currentName = useSelfDeviceName()
  const [draft, setDraft] = useState(currentName)
  const [hasTyped, setTyped] = useState(false)
  const [pending, setPending] = useState<Pending>(null)
  const [message, setMessage] = useState<Message | null>(null)
  const [isLeaving, setLeaving] = useState(false)
  const isShown = useIsShown()
  // The directory may answer after the screen has opened.
  const text = hasTyped ? draft : currentName
  const entered = text.trim()
  const isChanged = entered !== currentName
  const canSave = isChanged && entered !== '' && pending === null

  const show = (kind: Message['kind'], key: string) => setMessage({ kind, text: t(`settings.deviceNameEditor.${key}`) })
  const type = (next: string) => {
    setTyped(true)
    setMessage(null)
    setDraft(next)
  }

  async function send(kind: 'rename' | 'reset'): Promise<void> {
    if (!deviceId) return show('error', 'deviceInitializing')
    const key = selfDeviceNameKey(accountGeneration, deviceId)
    setPending(kind)
    setMessage(null)
    try {
      const answer = await apiFetch(`${DEVICES_PATH}/${encodeURIComponent(deviceId)}`, {
        baseUrl: DEVICE_LINK_API_BASE_URL,
        method: 'PATCH',
        body: { name: kind === 'rename' ? entered : null },
        timeoutMs: SETTINGS_DEVICE_TIMEOUT_MS,
      })
      // An answer without a name leaves the device with its default one, or with the one that was sent.
      const name = readText(asRecord(answer)?.name)?.trim() || (kind === 'rename' ? entered : null)
      publishSavedSelfDeviceName(key, name)
      if (!isShown()) return
      setTyped(false)
      if (kind === 'rename') setLeaving(true)
      else show('info', 'restoredDefault')
    } catch (error) {
      if (isShown()) setMessage({ kind: 'error', text: humanizeRemoteError(error) })
    } finally {
      if (isShown()) setPending(null)
    }
  }

  return {
    ...{ text, type, pending, message, canSave, isChanged },
    /** A new name has been saved and has reached the screen. */
    isDone: isLeaving && !isChanged && pending === null,
    save() {
      if (canSave) void send('rename')
      else if (entered === '' && pending === null) show('error', 'emptyError')
    },
    reset() {
      if (pending === null) void send('reset')
    },
  }
}
