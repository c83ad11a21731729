/*
 * Fetches the picture of a code, shows it and sends back one tap on it. `load` opens a channel run
 * through `openPicture`; the run delivers the picture to `receive` and then waits on the promise
 * that `receive` returned, until `tap` resolves it or `drop` rejects it. A counter marks the
 * newest load, so results of older ones are ignored. An effect loads again for each new step and
 * drops the open run when the step changes, nobody looks any more or the component unmounts.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import {
  type InputHandoffPicture,
  type InputHandoffSubmission,
  inputHandoffQrLink,
  type QrLink,
} from 'tamber-shared/plugin-channel/input-handoff'
import { CodedError, errorMessage } from '@/lib/coded-error'
import type { InputHandoffSnapshot } from './snapshot'
import { INPUT_HANDOFF_STALE, type OpenPicture } from './use-input-handoff-submit'

export interface InputHandoffQrView {
  /**
   * Goes from idle through loading to shown, and to sending after a tap. There it stays until the
   * next step arrives or the sending fails.
   */
  state: 'idle' | 'loading' | 'shown' | 'sending' | 'failed'
  picture: InputHandoffPicture | null
  link: QrLink | null
  text: string | null
  load(): void
  /** In fractions of the picture. */
  tap(x: number, y: number): void
}
interface Options {
  snapshot: InputHandoffSnapshot
  /** Somebody looks at the picture. */
  active: boolean
  openPicture: OpenPicture
  onError(error: 'submit' | 'stale' | null): void
}
/**
 * The two ends of the promise on which the open run waits.
 */
interface Answer {
  resolve(submission: InputHandoffSubmission): void
  reject(error: Error): void
}
const within = (fraction: number) => Math.min(1, Math.max(0, fraction))

/** The picture of a code on the computer's screen, and the tap on it that goes back. */
export function useInputHandoffQr({ snapshot, active, openPicture, onError }: Options): InputHandoffQrView {
  const [state, setState] = useState<InputHandoffQrView['state']>('idle')
  const [picture, setPicture] = useState<InputHandoffPicture | null>(null)
  // The number of the newest load; `drop` raises it, which makes the callbacks of earlier loads
  // outdated.
  const loads = useRef(0)
  const answer = useRef<Answer | null>(null)
  // Refreshed on each render, so that `load` can stay the same function and still see the current
  // step and callbacks. Otherwise each new callback would run the effect and fetch the picture
  // again.
  const latest = useRef({ snapshot, openPicture, onError })
  latest.current = { snapshot, openPicture, onError }
  const isWanted = active && snapshot.qr === 'scan' && snapshot.picture === true && !snapshot.terminal

  // Ends the current load. The rejection matters: without it the open run would go on waiting for
  // a tap that can no longer come.
  const drop = useCallback(() => {
    loads.current += 1
    answer.current?.reject(new CodedError('INPUT_HANDOFF_CLOSED'))
    answer.current = null
    setPicture(null)
  }, [])

  const load = useCallback(() => {
    const step = latest.current.snapshot
    if (step.qr !== 'scan' || !step.picture || step.terminal || !step.remoteInput) return
    drop()
    // Read after `drop` has raised the counter; taken before, the load would count as outdated
    // from the start.
    const own = loads.current
    let isAnswered = false
    const isCurrent = () => loads.current === own
    setState('loading')
    latest.current.onError(null)
    const receive = (shown: InputHandoffPicture) =>
      new Promise<InputHandoffSubmission>((resolve, reject) => {
        // The picture may arrive after the load was dropped; rejecting lets its run end instead of
        // replacing the newer one's answer.
        if (!isCurrent()) return reject(new CodedError('INPUT_HANDOFF_CLOSED'))
        answer.current = {
          reject,
          resolve(submission) {
            isAnswered = true
            resolve(submission)
          },
        }
        // A picture in which no code was read isn't shown: the state becomes failed, which offers
        // a retry. The promise stays open until `drop` rejects it.
        setPicture(shown.qr ? shown : null)
        setState(shown.qr ? 'shown' : 'failed')
      })
    latest.current.openPicture(step, receive).then(
      () => isCurrent() && setState('sending'),
      (error) => {
        if (!isCurrent()) return
        answer.current = null
        setPicture(null)
        // Without a tap the fetching itself failed, so the user gets the retry button and no error
        // text.
        if (!isAnswered) return setState('failed')
        // Set first, because `load` returns without touching the state if the step no longer
        // allows a picture.
        setState('idle')
        // A tap that didn't arrive leaves no picture behind: the next one is fetched at once, under the reason.
        load()
        // Has to follow `load`, which clears the error as it starts.
        latest.current.onError(errorMessage(error) === INPUT_HANDOFF_STALE ? 'stale' : 'submit')
      },
    )
  }, [drop])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another step has another picture
  useEffect(() => {
    if (isWanted) load()
    else setState('idle')
    return drop
  }, [isWanted, snapshot.requestId, snapshot.revision, load, drop])

  const tap = (x: number, y: number) => {
    const slot = answer.current
    // Needs a waiting run and a shown picture, and a picture with `agentPicture` takes no taps.
    // Emptying the slot right after lets a quick second tap find nothing to answer.
    if (!slot || state !== 'shown' || snapshot.agentPicture) return
    answer.current = null
    setState('sending')
    // A touch slightly outside is moved to the edge: 1.03 becomes 1 and -0.02 becomes 0.
    const action = { kind: 'tap', x: within(x), y: within(y) } as const
    slot.resolve({ expectedRevision: latest.current.snapshot.revision, values: {}, action })
  }
  return { state, picture, link: inputHandoffQrLink(picture?.qr), text: picture?.qr?.text ?? null, load, tap }
}
