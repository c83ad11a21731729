import { useEffect, useState } from 'react'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { remoteCompanionImportApi } from './import-client'
import { importTransport } from './import-transport'
import { keptImport } from './kept-import'

/** Whether there is somebody to bring along on a computer, or somebody is on the way already. */
export function useOffersImport(deviceId: string, active: boolean): boolean {
  const { language } = useTranslation()
  const operations = useDeviceLinkOperations()
  const [isOffered, setOffered] = useState(false)
  useEffect(() => {
    if (!active) return
    let isOver = false
    const look = async () => {
      const { read, submit } = importTransport(operations, deviceId, language)
      const isUnderWay = (await keptImport(deviceId).read()) !== null
      // Computers that know nothing of imports refuse the question.
      return isUnderWay || (await remoteCompanionImportApi(read, submit).sources()).length > 0
    }
    look().then(
      (found) => isOver || setOffered(found),
      () => isOver || setOffered(false),
    )
    return () => {
      isOver = true
    }
  }, [deviceId, active, operations, language])
  return isOffered
}
