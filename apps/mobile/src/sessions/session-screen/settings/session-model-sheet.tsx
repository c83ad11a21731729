/*
 * Shows the model picker of one task in a sheet and turns a pick into a change of that task. The
 * outer component only follows the screen's sheet store and passes the body as a function, so the
 * hooks behind the picker wait for the first opening. The inner one gathers the current selection,
 * remembered models and provider group, and hands picks to the choose function, which reports
 * through the screen's busy and error stores.
 */
import { useEffect, useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import { makeSessionMirrorAccessors, useSessionModelMirrorVersion } from '@/models/choices/session-model-mirror'
import { useSessionProviderGroup } from '@/models/groups/use-session-provider-group'
import { ModelPickerSheet } from '@/models/picker-sheet/model-picker-sheet'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { useSessionScreen } from '../session-screen-context'
import { useModelChoice } from './use-model-choice'

/** Chooses with what the task goes on. */
export function SessionModelSheet() {
  const { sheet } = useSessionScreen()
  const isOpen = useStore(sheet, (open) => open?.kind === 'model')
  return <MountOnFirstOpen open={isOpen}>{() => <OpenedModelSheet isOpen={isOpen} />}</MountOnFirstOpen>
}

function OpenedModelSheet({ isOpen }: { isOpen: boolean }) {
  const { place, sheet, busy, errorLine, transport } = useSessionScreen()
  const { deviceId, sessionId } = place
  const { agents, selection, choose } = useModelChoice()
  const isBusy = useStore(busy)
  const error = useStore(errorLine)
  // What an earlier operation failed with says nothing about models.
  useEffect(() => {
    if (isOpen) errorLine.set(null)
  }, [isOpen, errorLine])

  const mirrorVersion = useSessionModelMirrorVersion()
  // biome-ignore lint/correctness/useExhaustiveDependencies: rows read it anew when the computer remembers something else
  const modelMemory = useMemo(
    () =>
      makeSessionMirrorAccessors(deviceId, sessionId, (agent, providerId, model, choice) => {
        // Sent without waiting: a failed write is swallowed, so a preference that does not arrive
        // neither shows an error nor holds up the pick.
        transport.applySessionModelPref({ sessionId, agent, providerId, model, ...choice }).catch(() => undefined)
      }),
    [deviceId, sessionId, transport, mirrorVersion],
  )
  // The route key changes with computer, provider or model. Missing parts serialise as null, so no
  // selection gives [null,null,null].
  const providerGroup = useSessionProviderGroup({
    ...{ enabled: isOpen, hostDeviceId: deviceId, sessionId },
    routeKey: JSON.stringify([selection?.agentDeviceId, selection?.providerId, selection?.modelId]),
  })
  return (
    <ModelPickerSheet
      existingSessionRoute
      otherComputers={agents.length > 1}
      visible={isOpen}
      onClose={() => sheet.set(null)}
      {...{ deviceId, agents, selection, providerGroup, modelMemory, error }}
      use="session"
      subscriptionTaskId={sessionId}
      disabled={isBusy}
      onSelect={choose}
      testID="session.modelSheet"
    />
  )
}
