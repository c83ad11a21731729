/*
 * Gives a screen the means to retry or withdraw an input that the phone still holds. Both actions
 * look up the record by client id at the moment of the call and write the change through the
 * durable outbox. The first message of a session not yet created is an exception: retrying leads
 * to the new session screen, and withdrawing is refused with a message. After a wait, the
 * signed-in owner and the shown session are compared again before the screen is changed.
 */
import { useCallback } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import type { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { showConfirm } from '@/ui/sheets/confirm'
import { retriedOutboxInput, withdrawnOutboxInput } from '../delivery/outbox-decisions'
import { getCurrentMobileOutboxRecords, mobileDurableOutbox } from '../records/mobile-outbox'
import type { OutboxRecord } from '../records/outbox-record'

export interface PendingOutboxActionsOptions {
  deviceId: string
  deviceName: string
  sessionId: string
  router: { push(route: { pathname: '/sessions/new'; params: Record<string, string> }): void }
  /** The session that the screen shows now. */
  outboxSessionAliveRef: { readonly current: string | null }
  setError: (text: string) => void
  setQueueSelectedClientId: (clientId: string | null) => void
  t: ReturnType<typeof useTranslation>['t']
}

/** The first message of a session that does not exist yet; its screen takes it back for editing. */
const isUnstartedCreation = ({ creation, prepared, template }: OutboxRecord) =>
  creation && !creation.made && !prepared && !template

/** Trying again and taking back, for inputs that the phone still holds. */
export function usePendingOutboxActions(options: PendingOutboxActionsOptions) {
  const { deviceId, deviceName, sessionId, router, outboxSessionAliveRef, t } = options
  const { setError, setQueueSelectedClientId } = options

  // Reads the outbox at each call and not at render, so the actions see its present state. Device,
  // session and client id must all match.
  const findDurableOutboxRecord = useCallback(
    (clientId: string) =>
      getCurrentMobileOutboxRecords().find(
        (record) =>
          record.deviceId === deviceId && record.item.sessionId === sessionId && record.item.clientId === clientId,
      ),
    [deviceId, sessionId],
  )

  const retryOutboxItem = useCallback(
    async (clientId: string) => {
      const record = findDurableOutboxRecord(clientId)
      // Only a failed record can be retried; for a missing one or any other state the call does
      // nothing.
      if (record?.state !== 'failed') return
      try {
        // The usual case: the row is deselected first, then the retry is written to the record.
        if (!isUnstartedCreation(record)) {
          setQueueSelectedClientId(null)
          await mobileDurableOutbox.update(record, retriedOutboxInput(record))
          return
        }
        // Taken before the wait, so that a change of account during the update can be noticed
        // afterwards.
        const owner = getMobileAuthOwner()
        // The record is suspended before the new screen opens. If this write fails, the error is
        // shown and no navigation follows.
        await mobileDurableOutbox.update(record, { suspended: true })
        // The user may have changed the account or the session meanwhile, and then must not be
        // pulled to another screen. The record stays suspended all the same.
        if (!isMobileAuthOwnerCurrent(owner) || outboxSessionAliveRef.current !== sessionId) return
        router.push({ pathname: '/sessions/new', params: { recoverySessionId: sessionId, deviceId, deviceName } })
      } catch (error) {
        setError(humanizeRemoteError(error))
      }
    },
    [
      findDurableOutboxRecord,
      deviceId,
      deviceName,
      sessionId,
      router,
      outboxSessionAliveRef,
      setError,
      setQueueSelectedClientId,
    ],
  )

  const removeOutboxItem = useCallback(
    async (clientId: string) => {
      const asked = findDurableOutboxRecord(clientId)
      if (!asked) return
      // Refused before the question is asked, so the user does not confirm something that will not
      // happen.
      if (isUnstartedCreation(asked)) return setError(t('session.outbox.creationRecoveryRequired'))
      const isWanted = await showConfirm({
        title: t('session.outbox.deleteConfirmTitle'),
        message: t('session.outbox.deleteConfirmBody'),
        cancelLabel: t('session.common.cancel'),
        confirmLabel: t('session.common.delete'),
        destructive: true,
        cancelable: true,
      })
      // Much may have happened while the question stood there.
      const record = isWanted ? findDurableOutboxRecord(clientId) : undefined
      // Covers both a refusal and a record that disappeared while the question was open. Otherwise
      // the update below starts from the record as it is now, not from `asked`.
      if (!record) return
      setQueueSelectedClientId(null)
      const owner = getMobileAuthOwner()
      try {
        await mobileDurableOutbox.update(record, withdrawnOutboxInput(record))
      } catch (error) {
        // The error belongs to this session and this account, so it is shown only while both are
        // still the current ones.
        const isShown = isMobileAuthOwnerCurrent(owner) && outboxSessionAliveRef.current === sessionId
        if (isShown) setError(humanizeRemoteError(error))
      }
    },
    [findDurableOutboxRecord, sessionId, outboxSessionAliveRef, setError, setQueueSelectedClientId, t],
  )

  return { findDurableOutboxRecord, retryOutboxItem, removeOutboxItem }
}
