import { useSessionScreen } from '../session-screen/session-screen-context'
import { type BackingResource, useBackingResource, useResourceBackedSession } from './use-resource-backed-session'

/** Apart from the screen, which is not drawn again for what is read here. */
export function ResourceBackedSession() {
  const { place } = useSessionScreen()
  const resource = useBackingResource()
  return resource ? <Backed place={place} resource={resource} /> : null
}

function Backed({
  place,
  resource,
}: Pick<ReturnType<typeof useSessionScreen>, 'place'> & { resource: BackingResource }) {
  useResourceBackedSession(place, resource)
  return null
}
