import type { RouteRecord } from '@/ui/navigation/task-list-destinations'
import type { NewSessionParams } from './screen/new-session-params'

/** Where a task begins; open it as any other route. */
export const newSessionRoute = (params: NewSessionParams = {}): RouteRecord => ({ pathname: '/sessions/new', params })
