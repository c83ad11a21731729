import { useEffect, useState } from 'react'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { remotePresentation } from '@/platform/device/remote-presentation'
import { useClipboardSync } from '../clipboard/use-clipboard-sync'
import type { DesktopState } from '../connection/desktop-state'
import { computerChoices } from '../preferences/stored-choices'
import type { DesktopRequester } from '../viewing/viewer-session'

interface Wish {
  /** Null while the computer is not to be told. */
  lease: string | null
  /** Changes with whatever is asked. */
  wish: string
  failure: 'privacyFailed' | 'hostMuteFailed'
  ask: (lease: string, preSend: () => void) => Promise<unknown>
}

/** Tells the computer what is wanted each time that something about it changes. */
function useToldComputer({ lease, wish, failure, ask }: Wish) {
  const [answer, setAnswer] = useState<{ isOn: boolean; notice: Wish['failure'] | null }>({ isOn: false, notice: null })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the question is the same as long as these are
  useEffect(() => {
    setAnswer({ isOn: false, notice: null })
    if (!lease) return
    let isCurrent = true
    const requireCurrent = () => {
      if (!isCurrent) throw new CodedError('DESKTOP_LEASE_EXPIRED')
    }
    ask(lease, requireCurrent).then(
      (reply) => isCurrent && setAnswer({ isOn: asRecord(reply)?.enabled === true, notice: null }),
      () => isCurrent && setAnswer({ isOn: false, notice: failure }),
    )
    return () => {
      isCurrent = false
    }
  }, [lease, wish, failure])
  return answer
}

/** What keeps strangers at the desk out of it while the phone works the computer, and the two clipboards in step. */
export function useRemoteDesktopSafety(deviceId: string, state: DesktopState, request: DesktopRequester) {
  const choices = computerChoices(deviceId)
  const privacy = useStore(choices.privacyScreen)
  const hostMute = useStore(choices.hostMute)
  const lockOnExit = useStore(choices.lockOnExit)
  const clipboard = useClipboardSync(deviceId, state, request)
  const { lease, capabilities } = state
  const privacyAvailable = capabilities?.privacyScreen === true
  const hostMuteAvailable = capabilities?.hostMute === true
  const controlled = lease?.controlling ? lease.lease : null

  const screen = useToldComputer({
    lease: privacyAvailable ? controlled : null,
    wish: `${privacy} ${lockOnExit}`,
    failure: 'privacyFailed',
    ask: (id, preSend) => request({ op: 'privacyScreen', lease: id, enabled: privacy, lockOnExit }, preSend),
  })
  const sound = useToldComputer({
    lease: hostMuteAvailable ? controlled : null,
    wish: String(hostMute),
    failure: 'hostMuteFailed',
    ask: (id, preSend) => request({ op: 'hostMute', lease: id, enabled: hostMute }, preSend),
  })
  return {
    ...{ privacy, privacyAvailable, privacyActive: screen.isOn },
    onPrivacy: (isOn: boolean) => void choices.privacyScreen.set(isOn),
    ...{ hostMute, hostMuteAvailable },
    onHostMute: (isOn: boolean) => void choices.hostMute.set(isOn),
    clipboardSync: useStore(choices.clipboardSync),
    clipboardSyncAvailable: capabilities?.clipboardSync === true && remotePresentation !== null,
    onClipboardSync: (isOn: boolean) => void choices.clipboardSync.set(isOn),
    onClipboardSyncRetry: clipboard.retry,
    /** Names the sentence for what stands in the way. */
    safetyNotice: screen.notice ?? sound.notice ?? clipboard.notice,
  }
}
export type RemoteDesktopSafety = ReturnType<typeof useRemoteDesktopSafety>
