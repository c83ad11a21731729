import { useEffect, useMemo, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { CLOUD_ROW_REVISION, cloudCompanionRows } from '@/companions/cloud/roster/cloud-rows'
import { useCloudCompanionHome } from '@/companions/cloud/roster/use-cloud-companion-home'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'

/** The teammates that computers list, and those of the cloud whose home says nothing of them. */
export function useCloudTeammates(
  listed: readonly RemoteCollectionRow[],
  enabled: boolean,
  haveComputersSpoken: boolean,
) {
  const { accountGeneration } = useAuth()
  const { supported, actors, deviceNames, zephynIds } = useCloudCompanionHome(enabled)
  /** For whom the computers have been heard once. Before that nobody knows who is missing. */
  const [heardFor, setHeardFor] = useState<number | null>(null)
  useEffect(() => {
    if (haveComputersSpoken) setHeardFor(accountGeneration)
  }, [haveComputersSpoken, accountGeneration])
  const isMissingKnown = heardFor === accountGeneration
  return useMemo(() => {
    if (!supported) return { items: listed, actors, zephynIds }
    const items = cloudCompanionRows(listed, actors, deviceNames)
    return {
      items: isMissingKnown ? items : items.filter(({ item }) => item.revision !== CLOUD_ROW_REVISION),
      actors,
      zephynIds,
    }
  }, [listed, supported, actors, deviceNames, zephynIds, isMissingKnown])
}
