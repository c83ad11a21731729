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

// Another app shares something with the installed one: it is kept until a page takes it. Nothing else is answered here.
self.addEventListener('fetch', (event) => {
  const { method, url } = event.request
  if (method === 'POST' && new URL(url).pathname === '/incoming-share') event.respondWith(receive(event.request))
})

async function receive(request) {
  const form = await request.formData()
  const texts = [
    ['text', 'title'],
    ['text', 'text'],
    ['url', 'url'],
  ].flatMap(([type, name]) => {
    const value = form.get(name)
    return typeof value === 'string' && value.trim() ? [{ type, value }] : []
  })
  // A form without a file sends a nameless one.
  const files = form.getAll('files').filter((file) => typeof file !== 'string' && (file.name || file.size > 0))
  // Keys sort by arrival.
  const arrival = `${Date.now().toString().padStart(16, '0')}-${self.crypto.randomUUID()}`
  await keep(arrival, { id: self.crypto.randomUUID(), texts, files })
  return Response.redirect('/incoming-share', 303)
}

function keep(key, record) {
  return new Promise((resolve, reject) => {
    const opening = self.indexedDB.open('zephyn.incoming-shares', 1)
    opening.onupgradeneeded = () => opening.result.createObjectStore('records')
    opening.onerror = () => reject(opening.error)
    opening.onsuccess = () => {
      const database = opening.result
      const change = database.transaction('records', 'readwrite')
      change.objectStore('records').put(record, key)
      change.oncomplete = () => resolve(database.close())
      change.onabort = () => reject(change.error)
    }
  })
}
