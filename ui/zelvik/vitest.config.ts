import { defineConfig } from 'vitest/config'

// The project's own tsconfig builds on one that Nuxt generates, and the tests run without it.
export default defineConfig({
  esbuild: { tsconfigRaw: '{}' },
  test: { testTimeout: 60_000 }, // on a busy computer, importing a module can take seconds
})
