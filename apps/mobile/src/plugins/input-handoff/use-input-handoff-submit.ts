/*
 * Sends the answer to a step, or opens its picture, through the plugin channel. Both ways share
 * `run`: `submit` gives it a finished submission, `openPicture` a callback that gets the picture
 * and returns the submission later. When a run fails, `run` waits briefly to see whether the step
 * has moved on meanwhile and then reports the error as stale instead of passing it on. For this it
 * compares the revision it was started with to the newest one, which a ref keeps current across
 * renders.
 */
import { useCallback, useRef } from 'react'
import {
  type InputHandoffPicture,
  type InputHandoffSubmission,
  inputHandoffPresentation,
} from 'tamber-shared/plugin-channel/input-handoff'
import { INPUT_HANDOFF_ACTION_ID, INPUT_HANDOFF_WISP_ID } from 'tamber-shared/plugins'
import { sleep } from '@/lib/clock'
import { CodedError, errorMessage } from '@/lib/coded-error'
import { runMobilePluginAuthorization } from '../authorization/plugin-authorization'
import { pluginOauthPlatformCrypto } from '../sealed-session/platform-crypto'
import { usePluginChannel } from '../sealed-session/use-plugin-channel'
import type { InputHandoffSnapshot } from './snapshot'

export type OpenPicture = (
  snapshot: InputHandoffSnapshot,
  picture: (picture: InputHandoffPicture) => Promise<InputHandoffSubmission>,
) => Promise<void>

export const INPUT_HANDOFF_STALE = 'INPUT_HANDOFF_STALE'
/** News of the next step may come after the refusal of an answer to the last one. */
const NEWS_MS = 1_500
/**
 * With a wait of 1500 ms this makes at most 15 rounds before the error is passed on.
 */
const NEWS_CHECK_MS = 100

/** Answers a step so that only the computer can read the answer. `latest`: the step as the phone knows it now. */
export function useInputHandoffSubmit(deviceId: string, latest: InputHandoffSnapshot) {
  const channel = usePluginChannel(deviceId)
  // A ref, because a run outlives the render that started it and has to see steps that arrive
  // while it waits.
  const newest = useRef(latest)
  newest.current = latest

  const run = useCallback(
    async (
      snapshot: InputHandoffSnapshot,
      submission: InputHandoffSubmission | undefined,
      picture?: Parameters<OpenPicture>[1],
    ): Promise<void> => {
      const { requestId, revision } = snapshot
      const action = { requestId, actionId: INPUT_HANDOFF_ACTION_ID, expectedRevision: revision }
      // Only a higher revision of the same request counts: started at revision 4, a newest one of
      // 5 has moved on, while another requestId hasn't.
      const hasMovedOn = () => newest.current.requestId === requestId && newest.current.revision > revision
      try {
        // Exactly one of `inputSubmission` and `inputPicture` is set by the two callers below; the
        // other is undefined.
        await channel.run({ wispId: INPUT_HANDOFF_WISP_ID, action }, ({ session, assertCurrent, pause }) =>
          runMobilePluginAuthorization({
            ...{ crypto: pluginOauthPlatformCrypto, action, kind: 'input', invoke: session.request },
            ...{ assertCurrent, pause, inputPresentation: inputHandoffPresentation(snapshot) },
            ...{ inputSubmission: submission, inputPicture: picture, clearInput: () => undefined },
            showAuthorization: async () => {
              // An input run has no authorization page to show, so being asked for one ends it
              // with an error.
              throw new CodedError('OAUTH_BRIDGE_UNAVAILABLE')
            },
          }),
        )
      } catch (error) {
        // The computer refuses without a reason; that it waits for something else now is one.
        for (let waited = 0; waited < NEWS_MS && !hasMovedOn() && channel.isWanted(); waited += NEWS_CHECK_MS)
          await sleep(NEWS_CHECK_MS)
        // A run that was closed on purpose keeps its error even if a newer step is there, so that
        // closing isn't taken for a stale answer. Without a newer step the original error goes
        // through unchanged.
        throw hasMovedOn() && errorMessage(error) !== 'INPUT_HANDOFF_CLOSED'
          ? new CodedError(INPUT_HANDOFF_STALE)
          : error
      }
    },
    [channel],
  )
  const submit = useCallback(
    (snapshot: InputHandoffSnapshot, submission: InputHandoffSubmission) => run(snapshot, submission),
    [run],
  )
  // Passes no submission: it comes from the promise that the `picture` callback returns.
  const openPicture: OpenPicture = useCallback((snapshot, picture) => run(snapshot, undefined, picture), [run])
  return { submit, openPicture }
}
