/*
 * Ties the open conversation to the resource that its route names, and draws nothing. The work
 * sits in an inner component because a hook can't be called under a condition: without a resource,
 * `Backed` is simply not mounted.
 */
import type { SessionPlace } from '../session-screen/session-place'
import { useSessionScreen } from '../session-screen/session-screen-context'
import { type BackingResource, useBackingResource, useResourceBackedSession } from './use-resource-backed-session'

/** Apart from the screen, which is not drawn again for what is read here. */
export function ResourceBackedSession() {
  const { place, session } = useSessionScreen()
  const resource = useBackingResource()
  return resource ? <Backed place={place} resource={resource} title={session?.title ?? ''} /> : null
}

interface BackedProps {
  place: SessionPlace
  resource: BackingResource
  title: string
}

function Backed({ place, resource, title }: BackedProps) {
  useResourceBackedSession(place, resource, title)
  return null
}
