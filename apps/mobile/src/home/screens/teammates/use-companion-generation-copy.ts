/*
 * Gives the line that says what a teammate is working on. The app's own phrase for the phase is
 * returned at once, while an effect asks the teammate's computer for its wording. An answer is
 * stored together with the scope it was asked for, and is shown only as long as that scope is the
 * present one.
 */
import { useEffect, useState } from 'react'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, readName } from '@/lib/read-record'
import { REMOTE_RESOURCE_GET_CHANNEL } from '@/resources/remote-resource-client'
import {
  hasPublicWorkingSubject,
  WORKING_PHASE_KEYS,
  type WorkingPhase,
} from '@/sessions/presentation/work/working-phases'
import { TEAMMATE_COLLECTION_ID } from '../../data/roster/teammate-roster'

const MAX_COPY = 160

interface Generation {
  deviceId: string
  botId: string
  phase: WorkingPhase
  /** Names the turn: another one is described anew. */
  turnId: string
}

/** What a teammate is doing: as its computer puts it, else in the app's own words. */
export function useCompanionGenerationCopy({ deviceId, botId, phase, turnId }: Generation): string {
  const { t, language } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const [copy, setCopy] = useState({ scope: '', text: '' })
  // Joins all that the wording depends on. When one of the five changes, the stored copy stops
  // matching in that same render, so no text of an earlier turn is shown and no reset is needed.
  const scope = JSON.stringify([deviceId, botId, turnId, phase, language])
  const isKnown = copy.scope === scope
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection may have the answer that the last one lost
  useEffect(() => {
    // With an answer for this scope in hand, a new connection doesn't ask again. Phases without a
    // public subject keep the app's phrase.
    if (isKnown || !hasPublicWorkingSubject(phase)) return
    let isWanted = true
    const client = { protocolVersion: 1, primitives: ['status'], locale: language }
    const ref = { collectionId: TEAMMATE_COLLECTION_ID, kind: 'bot', id: `working:${botId}/${phase}` }
    void invoke(deviceId, REMOTE_RESOURCE_GET_CHANNEL, [{ client, ref }]).then(
      (answer) => {
        const text = readWorkingCopy(answer)
        // An answer without usable text stores nothing, so the scope remains unknown and a new
        // `connectionEpoch` asks once more. A failed call ends the same way.
        if (text && isWanted) setCopy({ scope, text })
      },
      () => undefined,
    )
    // Without this, a slow answer for an earlier scope could replace the copy already stored for
    // the present one.
    return () => {
      isWanted = false
    }
  }, [scope, isKnown, invoke, connectionEpoch])
  return isKnown ? copy.text : t(WORKING_PHASE_KEYS[phase])
}

function readWorkingCopy(answer: unknown): string | null {
  const blocks = asRecord(answer)?.blocks
  const isStatus = (value: unknown) => {
    const { id, primitive } = asRecord(value) ?? {}
    return id === 'working' && primitive === 'status'
  }
  const block = Array.isArray(blocks) ? blocks.find(isStatus) : null
  return readName(asRecord(block)?.fallbackMarkdown, MAX_COPY)
}
