// These pages need no service worker. This one replaces any that an older version installed, clears the caches and
// unregisters itself.
self.addEventListener('install', () => self.skipWaiting())

self.addEventListener('activate', (event) => {
  const uninstall = async () => {
    const names = await caches.keys()
    await Promise.all(names.map((name) => caches.delete(name)))
    await self.registration.unregister()
    if (!names.length) return
    for (const client of await self.clients.matchAll({ type: 'window' })) await client.navigate(client.url)
  }
  event.waitUntil(uninstall())
})
