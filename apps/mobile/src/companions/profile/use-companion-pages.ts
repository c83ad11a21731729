/*
 * Creates the profile and memory models of a companion once per mount and joins them to what
 * changes between renders. The models are given ports that look into a ref, which each render
 * fills with its own requests, callbacks and language. Effects then attach the profile, open the
 * start page while visible, and refresh the profile when its device reports changes.
 */
import { useEffect, useRef, useState } from 'react'
import { companionMemoryRef } from 'tamber-shared/remote-resources'
import { useTranslation } from '@/i18n/use-translation'
import { useDeviceReads } from '@/resources/use-device-reads'
import { CompanionProfile } from './companion-profile'
import { CompanionMemory } from './memory/companion-memory'
import type { ProfilePorts } from './profile-state'
import { type CompanionPlace, usePageRequests } from './use-page-requests'

interface PagesOptions extends Pick<ProfilePorts, 'close' | 'onClosed'> {
  place: CompanionPlace
  visible: boolean
  startPage?: string
}

/** The pages of one companion, read anew whenever its computer tells of changes. */
export function useCompanionPages({ place, visible, startPage, ...ends }: PagesOptions) {
  const { language } = useTranslation()
  const requests = usePageRequests(place)
  const { id } = place.companion
  const latest = useRef({ requests, ends, language })
  // Written during render, so a port called later uses the requests, callbacks and language of the
  // latest render, although the ports were made in the first.
  latest.current = { requests, ends, language }
  // The state keeps the pair from the first render, and its ports hold that render's id. Another
  // companion therefore needs a new mount; a changed place alone would leave companionId as it
  // was.
  const [{ profile, memory }] = useState(() => {
    const now = () => latest.current.requests
    const both: Pick<ProfilePorts, 'isOnline' | 'mayDiscard'> = {
      isOnline: () => now().isOnline(),
      mayDiscard: () => now().mayDiscard(),
    }
    // Made before the profile, which takes it as its memory port.
    const memory = new CompanionMemory({
      ...both,
      language: () => latest.current.language,
      readList: (query) => now().read(companionMemoryRef(id).id, query),
      readEntry: (entryId) => now().read(entryId),
      run: ({ resourceId }, actionId, input) => now().run(resourceId, actionId, input),
      fits: ({ resourceId }, actionId, input) => now().fits(resourceId, actionId, input),
    })
    const profile = new CompanionProfile({
      ...both,
      companionId: id,
      read: (pageId) => now().read(pageId),
      run: (pageId, actionId, input) => now().run(pageId, actionId, input),
      fits: (pageId, actionId, input) => now().fits(pageId, actionId, input),
      confirm: (action) => now().confirm(action),
      memory,
      close: () => latest.current.ends.close(),
      onClosed: (end) => latest.current.ends.onClosed(end),
    })
    return { profile, memory }
  })
  useEffect(() => profile.attach(), [profile])
  useEffect(() => {
    // Becoming visible again opens the start page again, even when startPage is the same.
    if (visible && startPage) void profile.open(startPage)
  }, [profile, visible, startPage])
  useDeviceReads({
    deviceId: place.deviceId,
    binding: visible ? `companion:${id}` : '',
    concerns: ({ collectionId }) => collectionId === place.collectionId,
    read: profile.refresh,
  })
  return { profile, memory, requests }
}
