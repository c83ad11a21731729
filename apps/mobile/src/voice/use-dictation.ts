import { useContext, useEffect, useRef, useState } from 'react'
import { AuthReactContext } from '@/auth/auth-context'
import { useStore } from '@/lib/use-store'
import { createDictation, type Dictation, type DictationField, type DictationStatus } from './dictation'

export interface DictationControl extends DictationStatus, Pick<Dictation, 'prepare' | 'start' | 'finish' | 'cancel'> {
  /** From the press on until the last word has come. */
  isActive: boolean
}

/** Lets the user speak into a field of this screen. It ends with the screen. */
export function useDictation(field: Omit<DictationField, 'account'>): DictationControl {
  const account = useContext(AuthReactContext)
  const latest = useRef<DictationField>({ ...field, account })
  latest.current = { ...field, account }
  const [dictation] = useState(() => createDictation(() => latest.current))
  useEffect(() => () => dictation.cancel(), [dictation])
  const status = useStore(dictation.status)
  const { prepare, start, finish, cancel } = dictation
  const isActive = status.isStarting || status.state === 'listening' || status.state === 'submitting'
  return { ...status, isActive, prepare, start, finish, cancel }
}
