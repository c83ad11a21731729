import { Stack, useLocalSearchParams } from 'expo-router'
import { useAuth } from '@/auth/auth-context'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { RemoteDesktopSession } from './session/remote-desktop-session'

const text = (value: unknown) => (typeof value === 'string' ? value : '')

export function RemoteDesktopScreen() {
  const params = useLocalSearchParams()
  const deviceId = text(params.deviceId)
  const onBack = useGuardedBack()
  const { accountGeneration } = useAuth()
  return (
    <>
      <Stack.Screen options={{ headerShown: false, gestureEnabled: false, statusBarHidden: true }} />
      <RemoteDesktopSession
        key={`${accountGeneration}:${deviceId}`}
        deviceId={deviceId}
        deviceName={deviceDisplayName(deviceId, text(params.deviceName), remoteSessionStore.getDeviceIdentity())}
        onBack={onBack}
      />
    </>
  )
}
