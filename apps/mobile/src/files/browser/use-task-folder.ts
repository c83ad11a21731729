import { useEffect, useMemo, useState } from 'react'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { asRecord, readText } from '@/lib/read-record'
import { useRemoteSessionDetail } from '@/sessions/store/use-session-store'

export interface TaskFolder {
  /** Empty for a task without one; null until that is known. */
  workdir: string | null
  /** The machine behind the computer on which the task works. */
  remoteHostId?: string
}

/** The folder in which a task works. The phone's list may not have the task yet: then its computer is asked. */
export function useTaskFolder(deviceId: string, sessionId: string): TaskFolder {
  const listed = useRemoteSessionDetail(deviceId, sessionId)
  const transport = useMobileTamberTransport(deviceId)
  const [asked, setAsked] = useState<object | null>(null)
  const isListed = listed !== null
  useEffect(() => {
    if (isListed || !deviceId) return
    let isWanted = true
    withTransientRemoteRetry(() => transport.getSession(sessionId)).then(
      (session) => isWanted && setAsked(session ?? {}),
      () => undefined,
    )
    return () => {
      isWanted = false
    }
  }, [isListed, deviceId, sessionId, transport])
  const session = asRecord(listed ?? asked)
  const workdir = session && (readText(session.workingDir) ?? '')
  const remoteHostId = readText(session?.remoteHostId)?.trim() || undefined
  return useMemo(() => ({ workdir, remoteHostId }), [workdir, remoteHostId])
}
