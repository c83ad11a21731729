import { useCallback, useContext, useEffect, useRef, useState } from 'react'
import { HOST } from 'tamber-shared/channels'
import { AuthReactContext } from '@/auth/auth-context'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useStore } from '@/lib/use-store'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import {
  createDictation,
  type Dictation,
  type DictationField,
  type DictationStatus,
  prepareSpeakerFilter,
} from './dictation'

export interface DictationControl extends DictationStatus, Pick<Dictation, 'prepare' | 'start' | 'finish' | 'cancel'> {
  /** From the press on until the last word has come. */
  isActive: boolean
}

const SETTLED_MS = 1_000

/** Lets the user speak into a field of this screen. It ends with the screen. */
export function useDictation(field: Omit<DictationField, 'account' | 'readDictionary'>): DictationControl {
  const account = useContext(AuthReactContext)
  const { invoke } = useDeviceLinkOperations()
  const readDictionary = (deviceId: string) => invoke(deviceId, HOST.getVoiceDictionary.channel, [])
  const latest = useRef<DictationField>({ ...field, account, readDictionary })
  latest.current = { ...field, account, readDictionary }
  const [dictation] = useState(() => createDictation(() => latest.current))
  // Under another screen this one lives on.
  useFocusEffect(useCallback(() => dictation.leave, [dictation]))
  useEffect(() => () => dictation.cancel(), [dictation])
  useEffect(() => {
    // Not while the screen is still being drawn.
    const timer = setTimeout(prepareSpeakerFilter, SETTLED_MS)
    return () => clearTimeout(timer)
  }, [])
  const status = useStore(dictation.status)
  const { prepare, start, finish, cancel } = dictation
  const isActive = status.isStarting || ['listening', 'submitting', 'refining'].includes(status.state)
  return { ...status, isActive, prepare, start, finish, cancel }
}
