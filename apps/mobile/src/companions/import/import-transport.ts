/*
 * Builds the two requests of an import, reading and submitting, for one computer and one language.
 * Both go through `ask`, which opens the link before it invokes, and both hand back the raw answer
 * for the caller to interpret.
 */
import type { CompanionImportPart } from 'tamber-shared/companion-import'
import { REMOTE_RESOURCE_GET_CHANNEL, REMOTE_RESOURCE_INVOKE_CHANNEL } from 'tamber-shared/remote-resource-requests'
import { companionImportRef } from 'tamber-shared/remote-resources'
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import { companionImportRequest, describeImportClient } from './import-submission'

/** The way to one computer. The answers are taken as they come: lists elsewhere would cut them short. */
export function importTransport(
  { invoke, openLink }: Pick<DeviceLinkContextValue, 'invoke' | 'openLink'>,
  deviceId: string,
  locale: string,
) {
  // The link is awaited first: when opening it rejects, the call rejects too and no request goes
  // out.
  const ask = async (channel: string, request: object) => {
    await openLink(deviceId)
    return invoke(deviceId, channel, [request])
  }
  return {
    read: (readId: string) =>
      ask(REMOTE_RESOURCE_GET_CHANNEL, { client: describeImportClient(locale), ref: companionImportRef(readId) }),
    submit: (sourceId: string, part: CompanionImportPart) =>
      ask(REMOTE_RESOURCE_INVOKE_CHANNEL, companionImportRequest(sourceId, part, locale)),
  }
}
