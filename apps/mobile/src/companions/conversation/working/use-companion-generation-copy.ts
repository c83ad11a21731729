import { useEffect, useState } from 'react'
import { BOT_GROUP_TEAMMATES_COLLECTION_ID } from '@/chat/bot-group-collection'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { getRemoteResource } from '@/resources/read-remote-resource'
import {
  hasPublicWorkingSubject,
  WORKING_PHASE_KEYS,
  type WorkingPhase,
} from '@/sessions/presentation/work/working-phases'

const MAX_COPY = 160

interface Generation {
  deviceId: string
  botId: string
  phase: WorkingPhase
  /** Names the turn: another one is described anew. */
  turnId: string
  /** False: nobody is shown the words now. */
  active?: boolean
}

/** What a teammate is doing: as its computer puts it, else in the app's own words. */
export function useCompanionGenerationCopy({ deviceId, botId, phase, turnId, active = true }: Generation): string {
  const { t, language } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const [copy, setCopy] = useState({ scope: '', text: '' })
  const scope = JSON.stringify([deviceId, botId, turnId, phase, language])
  const isKnown = copy.scope === scope
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection may have the answer that the last one lost
  useEffect(() => {
    if (isKnown || !active || !botId || !hasPublicWorkingSubject(phase)) return
    let isWanted = true
    const ref = { collectionId: BOT_GROUP_TEAMMATES_COLLECTION_ID, kind: 'bot', id: `working:${botId}/${phase}` }
    void getRemoteResource(invoke, { deviceId, deviceName: deviceId }, ref, language).then(
      ({ blocks }) => {
        const block = blocks?.find(({ id, primitive }) => id === 'working' && primitive === 'status')
        const text = readText(block?.fallbackMarkdown, MAX_COPY)
        if (text?.trim() && isWanted) setCopy({ scope, text })
      },
      () => undefined,
    )
    return () => {
      isWanted = false
    }
  }, [scope, isKnown, active, invoke, connectionEpoch])
  return isKnown ? copy.text : t(WORKING_PHASE_KEYS[phase])
}
