// Leads from a notification to what it tells of: in a tab that is open, or in a new one.
self.addEventListener('notificationclick', (event) => {
  event.notification.close()
  event.waitUntil(open(event.notification.data))
})

async function open(notification) {
  const tabs = await self.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const tab = tabs.find(({ focused }) => focused) ?? tabs.find((one) => one.visibilityState === 'visible') ?? tabs[0]
  if (!tab) return self.clients.openWindow(notification.deepLink)
  tab.postMessage({ opened: notification })
  // Only a real click may bring a tab to the front.
  await tab.focus().catch(() => undefined)
}
