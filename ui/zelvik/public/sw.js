// These pages need no service worker. One that an older version has left behind is replaced by this one, which
// clears its caches and goes.
self.addEventListener('install', () => self.skipWaiting())

self.addEventListener('activate', (event) => {
  const leave = async () => {
    const names = await caches.keys()
    await Promise.all(names.map((name) => caches.delete(name)))
    await self.registration.unregister()
    if (!names.length) return
    for (const client of await self.clients.matchAll({ type: 'window' })) await client.navigate(client.url)
  }
  event.waitUntil(leave())
})
