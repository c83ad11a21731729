import { useEffect, useRef } from 'react'
import { useSessionScreen } from '../session-screen-context'

/** Calls it after every turn that ends from now on: each costs something and adds to what the agent remembers. */
export function useAfterTurn(call: () => void): void {
  const turn = useSessionScreen().session?.lastTurnEndedAt
  const seen = useRef(turn)
  useEffect(() => {
    if (seen.current !== turn) call()
    seen.current = turn
  }, [turn, call])
}
