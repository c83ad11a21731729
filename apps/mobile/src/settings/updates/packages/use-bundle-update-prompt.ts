/*
 * Runs a package check for a component, by itself on mounting or through the returned checkNow,
 * and carries the outcome into state, a prompt or an alert. Two refs keep overlapping checks
 * apart: one holds the channels with a request under way, the other a count that the effect's
 * cleanup raises. A check notes the count at its start and drops its outcome if the count has
 * moved before the answer arrives.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { resolveUpdateChannelForDevice, type UpdateChannel } from '../channels/update-channel'
import { androidInstaller } from '../installer/android-installer'
import { promptBundleUpdate } from './open-update'
import { canCheckPackages, evaluateRelease, fetchRelease } from './running-app'

export type BundleCheckState = 'idle' | 'checking' | 'update-available' | 'up-to-date' | 'error'
export type BundleCheckResult = 'skipped' | 'busy' | 'update-available' | 'up-to-date' | 'error'

interface PromptOptions {
  /** Checks by itself as soon as it is there. */
  auto?: boolean
  notifyWhenUpToDate?: boolean
  channel?: UpdateChannel
}

/** Looks for a newer package and offers it. What a check finds after its channel has changed counts no more. */
export function useBundleUpdatePrompt(options: PromptOptions = {}) {
  const { auto = true, notifyWhenUpToDate = false, channel = resolveUpdateChannelForDevice() } = options
  const { t } = useTranslation()
  const [state, setState] = useState<BundleCheckState>('idle')
  // Kept by channel, so a check for a new channel can start while the request for the old one is
  // still out. Only a second check of the same channel is turned away as busy.
  const inFlight = useRef(new Set<UpdateChannel>())
  const generation = useRef(0)
  const tell = useRef((_key: string) => {})
  // Renewed on each render, because checkNow is remembered by channel and auto alone and would
  // otherwise go on using an old translation or an old notifyWhenUpToDate.
  tell.current = (key) => {
    if (notifyWhenUpToDate) showAlert({ title: t(`update.${key}Title`), message: t(`update.${key}Body`) })
  }

  const checkNow = useCallback(async (): Promise<BundleCheckResult> => {
    if (!canCheckPackages()) return 'skipped'
    if (inFlight.current.has(channel)) return 'busy'
    inFlight.current.add(channel)
    const started = generation.current
    const isCurrent = () => generation.current === started
    setState('checking')
    try {
      const evaluation = evaluateRelease(await fetchRelease(channel))
      if (!isCurrent()) return 'skipped'
      const result = evaluation.needsUpdate ? 'update-available' : 'up-to-date'
      setState(result)
      if (evaluation.needsUpdate) promptBundleUpdate(evaluation, auto)
      else tell.current('upToDate')
      return result
    } catch {
      if (!isCurrent()) return 'skipped'
      setState('error')
      tell.current('checkFailed')
      return 'error'
    } finally {
      // Runs after the early returns as well, so an outdated check also frees its channel.
      inFlight.current.delete(channel)
    }
  }, [channel, auto])

  useEffect(() => {
    if (!auto || !canCheckPackages()) return
    void checkNow()
    return () => {
      generation.current += 1
      androidInstaller.cancel()
    }
  }, [auto, checkNow])
  return { state, checkNow }
}
