import { createHash } from 'node:crypto'
import { fileURLToPath } from 'node:url'

const zipWithoutWorker = fileURLToPath(new URL('./utils/office/zipWithoutWorker.ts', import.meta.url))

// Pages may only load their own scripts, styles and images, and only connect to loopback. Nuxt puts one inline script
// into each page, which is allowed by its hash. The terminal writes its own style sheet.
function withContentSecurityPolicy(html: string): string {
  const inlineScripts = [...html.matchAll(/<script>([^]*?)<\/script>/g)]
  const digests = inlineScripts.map(([, script]) => `'sha256-${createHash('sha256').update(script!).digest('base64')}'`)
  const policy = [
    "default-src 'self'",
    ["script-src 'self'", ...digests].join(' '),
    "style-src 'self' 'unsafe-inline'",
    "connect-src 'self' http://127.0.0.1:* ws://127.0.0.1:*",
    "object-src 'none'",
    "frame-src 'none'",
    "form-action 'none'",
    "base-uri 'none'",
  ].join('; ')
  return html.replace('<head>', `<head><meta http-equiv="Content-Security-Policy" content="${policy}">`)
}

export default defineNuxtConfig({
  compatibilityDate: '2026-01-01',
  telemetry: false,
  devtools: { enabled: false },
  css: ['~/assets/zelvik.css'],
  app: {
    head: {
      htmlAttrs: { lang: 'en' },
      meta: [{ name: 'color-scheme', content: 'light dark' }],
      link: [{ rel: 'icon', type: 'image/svg+xml', href: '/logo-zelvik.svg' }],
    },
  },
  components: [{ path: '~/components', pathPrefix: false }],
  features: { inlineStyles: false },
  experimental: {
    // All data comes from the bridge, so pages need no payload files.
    payloadExtraction: false,
    checkOutdatedBuildInterval: false,
    entryImportMap: false,
  },
  vite: {
    build: { target: 'chrome102', cssTarget: 'chrome102' }, // the version of the shell's web engine
    resolve: { alias: [{ find: /^\.\.\/zip\/zipToArrayBuffer\.js$/, replacement: zipWithoutWorker }] },
  },
  nitro: {
    prerender: { crawlLinks: true, routes: ['/', '/capture', '/code-agent', '/200.html', '/404.html'] },
    hooks: {
      'prerender:generate'(route) {
        if (route.contents?.startsWith('<!DOCTYPE html>')) route.contents = withContentSecurityPolicy(route.contents)
      },
    },
  },
})
