import { defineConfig } from 'vitest/config'

export default defineConfig({
  esbuild: { tsconfigRaw: '{}' }, // the project's own tsconfig builds on one that Nuxt generates, and the tests run without it
  test: { testTimeout: 60_000, setupFiles: './utils/testing/patience.ts' },
})
