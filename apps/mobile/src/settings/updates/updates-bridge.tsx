/*
 * Ties the update checks to the life of the app: it reports a successful launch once sign-in is
 * initialized, runs the automatic checks and keeps the update sheet mounted. The checks start when
 * the channel is ready, and a forced update takes them away while the sheet stays.
 */
import { useEffect } from 'react'
import { useAuth } from '@/auth/auth-context'
import { markStartupOtaLaunchSuccess } from './bundles/run-at-startup'
import { type UpdateChannel, useUpdateChannelGate } from './channels/update-channel'
import { useForcedUpdate } from './forced/forced-update'
import { useBundleUpdatePrompt } from './packages/use-bundle-update-prompt'
import { useResumeUpdateCheck } from './resume-check'
import { AndroidUpdateSheet } from './sheet/android-update-sheet'

/** Looks for updates after the start and on each return, and shows how they come along. */
export function UpdatesBridge() {
  const { initialized } = useAuth()
  const { ready, channel } = useUpdateChannelGate()
  const isForced = useForcedUpdate() !== null
  useEffect(() => {
    if (initialized) markStartupOtaLaunchSuccess()
  }, [initialized])
  return (
    <>
      {ready && !isForced ? <AutomaticChecks channel={channel} /> : null}
      <AndroidUpdateSheet />
    </>
  )
}

/**
 * Draws nothing; hooks cannot be called conditionally, so mounting this component is what switches
 * the checks on and off.
 */
function AutomaticChecks({ channel }: { channel: UpdateChannel }) {
  useBundleUpdatePrompt({ auto: true, channel })
  useResumeUpdateCheck(channel)
  return null
}
