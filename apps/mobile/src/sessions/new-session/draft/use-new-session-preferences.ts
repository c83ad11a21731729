import { useCallback, useEffect, useRef, useState } from 'react'
import {
  type NewSessionPreferences,
  type NewSessionPreferencesUpdate,
  readNewSessionPreferences,
  saveNewSessionPreferences,
  withNewChoice,
} from './new-session-preferences'

/** What was chosen for the last new tasks; null until it is read. What is chosen here counts at once. */
export function useNewSessionPreferences() {
  const [preferences, setPreferences] = useState<NewSessionPreferences | null>(null)
  const here = useRef<NewSessionPreferencesUpdate[]>([])
  useEffect(() => {
    let isLive = true
    void readNewSessionPreferences().then((read) => isLive && setPreferences(here.current.reduce(withNewChoice, read)))
    return () => {
      isLive = false
    }
  }, [])
  const remember = useCallback((update: NewSessionPreferencesUpdate) => {
    here.current.push(update)
    setPreferences((held) => held && withNewChoice(held, update))
    void saveNewSessionPreferences(update)
  }, [])
  return { preferences, remember }
}
