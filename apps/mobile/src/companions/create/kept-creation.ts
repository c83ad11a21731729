/*
 * Keeps an unconfirmed creation under its device and collection, and checks its shape when it is
 * read back.
 */
import { asRecord, readName } from '@/lib/read-record'
import { type KeptRequest, keptRequest } from '../kept-request'
import type { FormValues } from '../profile/profile-data'

/** A creation whose end nobody knows, with what the form said. */
export interface KeptCreation {
  requestId: string
  values: FormValues
}

export const keptCreation = (deviceId: string, collectionId: string): KeptRequest<KeptCreation> =>
  keptRequest(`create.${collectionId}`, deviceId, (value) => {
    // Without a usable request id or values the result is null, and restore then leaves the form
    // alone.
    const record = asRecord(value)
    const requestId = readName(record?.requestId)
    const values = asRecord(record?.values)
    return requestId && values ? { requestId, values: values as FormValues } : null
  })
