import { TaskBadgeBridge } from '@/settings/notifications/badge/task-badge-bridge'
import { PushNotificationsBridge } from '@/settings/notifications/push-notifications-bridge'

export default function LaterBridges() {
  return (
    <>
      <PushNotificationsBridge />
      <TaskBadgeBridge />
    </>
  )
}
